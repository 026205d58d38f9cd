#include "older_api/zbuffer.h"

namespace vireo {

ZBuffer::ZBuffer(const void* data, int length) : id_(zbufCreate()) {
    if (!id_ || zbufInsertCopy(id_, nullptr, 0, data, length)) return;
    zbufDelete(id_);
    id_ = 0;
}

} // namespace vireo
