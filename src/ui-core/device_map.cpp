#include "ui-core/device_map.h"

#include "ui-core/edges_page.h"
#include "ui-core/widget_summary.h"
