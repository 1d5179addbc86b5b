#pragma once
#include <QByteArray>
#include <functional>
#include <linux/fuse.h>

struct stat;

namespace Platform {

// How a Linux kernel asks for files, and what it hears.
struct FileProtocol {
    struct Refusal {
        int number; // as in errno
    };
    static void require(bool holds, int otherwise) {
        if (!holds) throw Refusal{otherwise};
    }

    // What follows a request's header: records and names, as far as the guest sent them.
    class Arguments {
    public:
        explicit Arguments(QByteArrayView bytes) : m_bytes(bytes) {}
        template<class T> T record() {
            require(m_bytes.size() >= qsizetype(sizeof(T)), EINVAL);
            T value;
            memcpy(&value, m_bytes.data(), sizeof value);
            m_bytes = m_bytes.sliced(sizeof value);
            return value;
        }
        QByteArray text();
        QByteArray name(); // of one file
        QByteArrayView rest() const { return m_bytes; }

    private:
        QByteArrayView m_bytes;
    };

    // Carries one request out, in at most `room` bytes; an empty answer is none.
    using Performer = std::function<QByteArray(const fuse_in_header& header, Arguments& arguments, qsizetype room)>;
    static QByteArray answerTo(QByteArrayView request, qsizetype room, const Performer& perform);

    template<class... T> static QByteArray bytes(const T&... records) {
        QByteArray joined;
        (joined.append(reinterpret_cast<const char*>(&records), sizeof records), ...);
        return joined;
    }

    // How long the guest may believe what it was told, in seconds: changes on the host show after that.
    static constexpr quint64 validity = 1;
    static constexpr quint32 longestWrite = 1 << 20;
    static bool isPlain(const QByteArray& name);
    static fuse_attr attributesOf(const struct stat& status);

    // One name in the list of a folder, and how much that takes.
    static qsizetype listedSize(QByteArrayView name, bool withAttributes);
    static void addToList(QByteArray& listed, QByteArrayView name, fuse_dirent entry);
};

} // namespace Platform
