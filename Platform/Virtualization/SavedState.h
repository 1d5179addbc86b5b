#pragma once
#include "Platform/Foundation/Descriptor.h"
#include <QList>
#include <QString>
#include <QStringList>

namespace Platform {

// A file with a guest's whole memory, behind a description of the machine that it fits. These calls wait for the disk.
struct SavedState {
    QStringList hardware;    // as the guest saw it
    QList<qint64> diskSizes; // bytes; 0 for one in the network
    QString guestAddress;

    bool fits(const SavedState& other) const { return hardware == other.hardware && diskSizes == other.diskSizes; }
    static void fields(auto& f) {
        f.required("hardware", &SavedState::hardware);
        f.required("diskSizes", &SavedState::diskSizes);
        f.field("guestAddress", &SavedState::guestAddress);
    }

    // Reads the description; the descriptor stands at the memory that follows.
    static SavedState read(const QString& path, Descriptor& memory);

    // Writes a state beside its place, where it appears when it is complete; otherwise nothing is left of it.
    class Writer {
    public:
        Writer(const QString& path, const SavedState& state);
        ~Writer();
        int memory() const { return m_file.get(); } // write it here
        void commit();

    private:
        QString m_path, m_partial;
        Descriptor m_file;
    };
};

} // namespace Platform
