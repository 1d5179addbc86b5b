#include <algorithm>
#include <chrono>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>
#include <thread>
#include <utility>
#include <variant>
#include <vector>

#include <QtConcurrent>
#include <QtCore>
#include <QtDBus>
#include <QtNetwork>

#include "Platform/Foundation/Coroutines.h" // before what has coroutines

#include <QCoroFuture>
#include <QCoroNetwork>
#include <QCoroProcess>
#include <QCoroSignal>
#include <QCoroTimer>
