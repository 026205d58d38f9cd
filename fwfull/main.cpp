// The print server with every service.

#include "board/card/card.h"
#include "platform/image.h"
#include "service/shutdown.h"
#include "texts/tables.h"

int main(int count, char** arguments) {
    return card::run({.name = "fwfull",
                      .image = vireo::entry_points,
                      .shut_down = vireo::switchOff,
                      .languages = vireo::language_partition},
                     count, arguments);
}
