#include "VexoVMCore/Console/VMSerialConsoleBridge.h"
#include "Platform/Foundation/Tasks.h"
#include "VexoVMCore/Console/PlainTextFilter.h"
#include <QMutex>
#include <QSocketNotifier>
#include <QTextBoundaryFinder>
#include <QThread>
#include <QTimer>
#include <fcntl.h>
#include <unistd.h>

using namespace std::chrono_literals;

namespace {

constexpr int pipeSize = 1 << 20;
constexpr qsizetype mostUnreadInput = 1 << 20;
constexpr qsizetype mostUnits = 8 * VMSerialConsoleBridge::maxBufferChars; // since a single character may be endless
// After each read the guest's output gathers in the pipe for a moment: a guest that writes byte by byte at full speed
// would otherwise wake this thread for each of them.
constexpr auto restBetweenReads = 5ms;
constexpr auto announcementInterval = 50ms;

struct Pipe {
    int readEnd = -1, writeEnd = -1;

    Pipe() {
        int ends[2];
        if (::pipe2(ends, O_CLOEXEC) != 0)
            throw Platform::Error(QStringLiteral("No pipe for the serial console: ") + Platform::systemError());
        readEnd = ends[0];
        writeEnd = ends[1];
        ::fcntl(writeEnd, F_SETPIPE_SZ, pipeSize); // more than the system allows leaves it as it is
    }
    ~Pipe() {
        ::close(readEnd);
        ::close(writeEnd);
    }
    Q_DISABLE_COPY_MOVE(Pipe)
};

void keepLastCharacters(QString& text) {
    constexpr qsizetype most = VMSerialConsoleBridge::maxBufferChars;
    if (text.size() <= most) return;
    // Below the first combining mark every unit is a character.
    if (std::all_of(text.cbegin(), text.cend(), [](QChar c) { return c.unicode() < 0x300; })) {
        text.remove(0, text.size() - most);
        return;
    }
    if (text.size() > mostUnits) text.remove(0, text.size() - mostUnits);
    // Finding characters is slow, so look at no more of the end than it takes.
    for (qsizetype window = most + most / 4;; window *= 2) {
        const QStringView end = QStringView(text).last(std::min(window, text.size()));
        QTextBoundaryFinder characters(QTextBoundaryFinder::Grapheme, end.data(), end.size());
        characters.toEnd();
        for (qsizetype i = 0; i < most && characters.position() > 0; ++i) characters.toPreviousBoundary();
        if (characters.position() > 0 || end.size() == text.size()) {
            text.remove(0, text.size() - end.size() + characters.position());
            return;
        }
    }
}

// One thread reads and writes for all consoles; it lives as long as the process.
QObject& consoleThread() {
    static QObject* anchor = [] {
        auto* thread = new QThread;
        thread->setObjectName(QStringLiteral("serial consoles"));
        auto* object = new QObject;
        object->moveToThread(thread);
        thread->start();
        return object;
    }();
    return *anchor;
}

} // namespace

struct VMSerialConsoleBridge::Shared {
    QMutex lock;
    QString buffer;
    QString announced;
    bool delivering = false;
};

class VMSerialConsoleBridge::Pump : public QObject {
public:
    Pump(std::shared_ptr<Shared> shared, std::function<void()> deliver)
        : m_shared(std::move(shared))
        , m_deliver(std::move(deliver)) {
        ::fcntl(fromGuest.readEnd, F_SETFL, O_NONBLOCK);
        ::fcntl(toGuest.writeEnd, F_SETFL, O_NONBLOCK);
    }

    const Pipe fromGuest, toGuest;

    void begin() {
        m_output = new QSocketNotifier(fromGuest.readEnd, QSocketNotifier::Read, this);
        m_input = new QSocketNotifier(toGuest.writeEnd, QSocketNotifier::Write, this);
        m_input->setEnabled(false);
        m_rest = new QTimer(this);
        m_announcement = new QTimer(this);
        m_rest->setSingleShot(true);
        m_rest->setTimerType(Qt::PreciseTimer);
        m_announcement->setSingleShot(true);
        m_announcement->setTimerType(Qt::PreciseTimer);
        connect(m_output, &QSocketNotifier::activated, this, [this] {
            read();
            m_output->setEnabled(false);
            m_rest->start(restBetweenReads);
        });
        connect(m_rest, &QTimer::timeout, this, [this] { m_output->setEnabled(true); });
        connect(m_input, &QSocketNotifier::activated, this, &Pump::write);
        connect(m_announcement, &QTimer::timeout, this, &Pump::announce);
    }

    void send(const QByteArray& bytes) {
        if (m_unsent.size() + bytes.size() > mostUnreadInput) return; // the guest doesn't read
        m_unsent += bytes;
        write();
    }

    void end() {
        read();
        append([this](QString& buffer) { m_filter.finish(buffer); });
        if (m_announcement->isActive()) announce();
    }

private:
    void read() {
        char bytes[65536];
        for (int total = 0; total < pipeSize;) {
            const ssize_t count = ::read(fromGuest.readEnd, bytes, sizeof bytes);
            if (count <= 0) return;
            total += int(count);
            append([&](QString& buffer) { m_filter.append(QByteArrayView(bytes, count), buffer); });
        }
    }

    void append(const std::function<void(QString&)>& add) {
        const QMutexLocker locked(&m_shared->lock);
        const qsizetype before = m_shared->buffer.size();
        add(m_shared->buffer);
        if (m_shared->buffer.size() == before) return;
        if (m_shared->buffer.size() > m_trimAbove) trim();
        if (!m_announcement->isActive()) m_announcement->start(announcementInterval);
    }

    void trim() {
        keepLastCharacters(m_shared->buffer);
        m_trimAbove = m_shared->buffer.size() + 4 * maxBufferChars;
    }

    void announce() {
        m_announcement->stop();
        const QMutexLocker locked(&m_shared->lock);
        trim();
        m_shared->announced = m_shared->buffer;
        // A main thread that is busy finds one announcement of the latest text, not a queue of them.
        if (!std::exchange(m_shared->delivering, true)) Platform::onMainThread(m_deliver);
    }

    void write() {
        qsizetype sent = 0;
        while (sent < m_unsent.size()) {
            const ssize_t count =
                ::write(toGuest.writeEnd, m_unsent.constData() + sent, size_t(m_unsent.size() - sent));
            if (count <= 0) break;
            sent += count;
        }
        m_unsent.remove(0, sent);
        m_input->setEnabled(!m_unsent.isEmpty());
    }

    std::shared_ptr<Shared> m_shared;
    std::function<void()> m_deliver;
    PlainTextFilter m_filter;
    QByteArray m_unsent;
    qsizetype m_trimAbove = 4 * maxBufferChars;
    QSocketNotifier *m_output = nullptr, *m_input = nullptr;
    QTimer *m_rest = nullptr, *m_announcement = nullptr;
};

VMSerialConsoleBridge::VMSerialConsoleBridge() : m_shared(std::make_shared<Shared>()) {
    m_pump = new Pump(m_shared, [this, alive = m_lifetime.token()] {
        if (alive) deliver();
    });
    m_pump->moveToThread(consoleThread().thread());
    QMetaObject::invokeMethod(m_pump, [pump = m_pump] { pump->begin(); });
}

VMSerialConsoleBridge::~VMSerialConsoleBridge() {
    onOutputUpdate = nullptr;
    close();
}

int VMSerialConsoleBridge::guestInput() const { return m_pump ? m_pump->toGuest.readEnd : -1; }
int VMSerialConsoleBridge::guestOutput() const { return m_pump ? m_pump->fromGuest.writeEnd : -1; }

QString VMSerialConsoleBridge::currentOutput() const {
    const QMutexLocker locked(&m_shared->lock);
    QString text = m_shared->buffer;
    keepLastCharacters(text);
    return text;
}

void VMSerialConsoleBridge::clearOutput() {
    {
        const QMutexLocker locked(&m_shared->lock);
        m_shared->buffer.clear();
        m_shared->announced.clear();
    }
    if (onOutputUpdate) onOutputUpdate({});
}

void VMSerialConsoleBridge::deliver() {
    QString text;
    {
        const QMutexLocker locked(&m_shared->lock);
        if (!std::exchange(m_shared->delivering, false)) return;
        text = m_shared->announced;
    }
    if (onOutputUpdate) onOutputUpdate(text);
}

void VMSerialConsoleBridge::sendLine(const QString& line) {
    sendRaw((line.endsWith(u'\n') ? line : line + u'\n').toUtf8());
}

void VMSerialConsoleBridge::sendCtrlC() { sendRaw("\x03"); }

void VMSerialConsoleBridge::sendRaw(const QByteArray& bytes) {
    if (m_pump) QMetaObject::invokeMethod(m_pump, [pump = m_pump, bytes] { pump->send(bytes); });
}

void VMSerialConsoleBridge::close() {
    auto* pump = std::exchange(m_pump, nullptr);
    if (!pump) return;
    const auto finish = [pump] {
        pump->end();
        delete pump;
    };
    QMetaObject::invokeMethod(&consoleThread(), finish, Qt::BlockingQueuedConnection); // its reads never wait
    deliver();
}

QString VMSerialConsoleBridge::stripANSIEscapes(const QString& text) {
    PlainTextFilter filter;
    QString plain;
    filter.append(QStringView(text), plain);
    filter.finish(plain);
    return plain;
}
