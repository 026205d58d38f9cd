#pragma once

// What the printer does in the data path test: it reads the lines that follow, and prints a report when one of them is not as it
// was sent. PostScript.

namespace vireo {

inline constexpr char data_path_line[] =
    " ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789<>?#@\n";
inline constexpr int data_path_lines = 100'000;

inline constexpr char data_path_program[] = R"(%!PS data path test
systemdict /setsystemparams known
  { { 1 dict dup /DoPrintErrors true put setsystemparams } stopped { clear } if } if
/Expected ( ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789<>?#@) def
/Lines 100000 def
/Buffer 32095 string def
/Received () def
/Number 0 def
/Problem null def

% --- the report
/text { 128 string cvs } def
/try { count 1 sub /Depth exch def stopped { count Depth sub { pop } repeat (unknown) } if } def
/status { /Key exch def { statusdict Key get exec text } try } def

/Y 740 def
/down { Y exch sub /Y exch def } def
/say { 50 Y moveto show } def
/fact { 12 down exch say 230 Y moveto show } def % name, text

/longer { 2 copy lt { exch } if pop } def
/shorter { 2 copy gt { exch } if pop } def
/at { 2 copy length lt { exch get } { pop pop -1 } ifelse } def % index, text: the character, -1 behind the end
/cell { % character, x, y
  moveto dup 0 lt { pop (-) show }
  { 1 string dup 0 3 index put show ( ) show 16 4 string cvrs show } ifelse
} def

/compare {
  /Courier findfont 8 scalefont setfont
  0 1 Expected length Received length longer 1 sub 223 shorter {
    /I exch def
    I 14 mod 0 eq { 24 down } if
    /X I 14 mod 37 mul 50 add def
    /Sent I Expected at def
    /Came I Received at def
    Sent X Y cell
    Sent Came ne { Came X Y 9 sub cell } if
  } for
} def

/report {
  /Helvetica-Bold findfont 32 scalefont setfont Problem say
  gsave 6 setlinewidth newpath 520 750 28 0 360 arc stroke
  502 732 moveto 538 768 lineto 502 768 moveto 538 732 lineto stroke grestore
  /Helvetica findfont 10 scalefont setfont
  18 down
  (Printer) { 64 string statusdict /printername get exec } try fact
  (Pages printed) /pagecount status fact
  (Memory) { vmstatus exch pop exch pop text } try fact
  (Product) /product status fact
  (Revision) /revision status fact
  (Serial number) { serialnumber text } try fact
  (Interpreter) { version text } try fact
  (Language level) { languagelevel text } try fact
  6 down
  (Job time-out) /jobtimeout status fact
  (Wait time-out) /waittimeout status fact
  (Continues by itself) /autocontinue status fact
  (Prints again after a jam) /jamrecovery status fact
  (Prints errors) { currentsystemparams /DoPrintErrors get text } try fact
  6 down
  (Line) Number text fact
  (of) Lines text fact
  18 down
  (Each character as it was sent, and below it as it came where that differs:) say
  compare
  showpage
} def

% --- the test
/check {
  { 1 1 Lines 1 add {
      /Number exch def
      currentfile Buffer readline
        { dup Expected eq { pop } { /Received exch def /Problem (data corruption) def exit } ifelse }
        { /Received exch def Number Lines le { /Problem (End of file) def } if exit } ifelse
    } for
  } stopped { clear /Problem $error /errorname get text def } if
  Problem null ne { report } if
  currentfile flushfile
} def
check
)";

} // namespace vireo
