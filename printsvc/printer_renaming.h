#pragma once

// Gives the printer the name that somebody wants it to have on AppleTalk networks. PostScript printers keep it themselves.

#include "printerlink/print_job.h"

namespace vireo {

class PrinterRenaming {
public:
    void start(const std::string& name);
    void addTo(Waiter& waiter) const;
    void serve(const Waiter& waiter);

private:
    void finish(bool is_sent);

    std::string name_;
    PrintJob job_;
    uint64_t gives_up_at_ = 0; // ticks
};

} // namespace vireo
