// The reduced print server: IPv4 only, with an address that is set by hand.

#include "board/card/card.h"
#include "platform/image.h"
#include "service/shutdown.h"
#include "texts/tables.h"

int main(int count, char** arguments) {
    return card::run({.name = "fwlite",
                      .image = vireo::entry_points,
                      .shut_down = vireo::switchOff,
                      .languages = vireo::language_partition},
                     count, arguments);
}
