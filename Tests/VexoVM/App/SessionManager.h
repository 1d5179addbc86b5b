/*
 * Plays the session manager's side of the X session protocol for a single program, with SMlib and
 * ICE. The constructor starts to listen and address() says where; after that, connections and
 * messages are handled only within serve(), which hasProgram() calls too. SMlib calls join() for
 * the new client, which keeps it in m_program and sets the callbacks. save(), logOut() and end()
 * use m_program unchecked, so hasProgram() must have been true before them.
 */
#pragma once
#include <X11/SM/SMlib.h>
#include <gtest/gtest.h>
#include <poll.h>

// What Xfce's and Plasma's sessions are under X11, for one program.
class SessionManager {
public:
    SessionManager() {
        const auto admit = [](char*) -> Bool { return True; };
        char error[200] = "";
        EXPECT_TRUE(::SmsInitialize("test", "1", join, this, admit, sizeof error, error)) << error;
        EXPECT_TRUE(::IceListenForConnections(&m_count, &m_listeners, sizeof error, error)) << error;
        ::IceSetIOErrorHandler([](IceConn) {}); // else it ends the test
        for (int i = 0; i < m_count; ++i) ::IceSetHostBasedAuthProc(m_listeners[i], admit);
    }
    ~SessionManager() { ::IceFreeListenObjs(m_count, m_listeners); }
    QString address() const { return ::IceComposeNetworkIdList(m_count, m_listeners); } // for SESSION_MANAGER

    bool hasProgram() { return serve(), m_program && m_saved > 0; } // each is asked once as it joins
    void save() { ::SmsSaveYourself(m_program, SmSaveBoth, False, SmInteractStyleNone, False); }
    void logOut() { ::SmsSaveYourself(m_program, SmSaveBoth, True, SmInteractStyleAny, False); }
    void end() { ::SmsDie(m_program); }
    void serve() {
        // A timeout of 0 only looks and doesn't wait, so serve() has to be called again and again.
        const auto isReady = [](int descriptor) {
            pollfd polled{.fd = descriptor, .events = POLLIN};
            return ::poll(&polled, 1, 0) > 0;
        };
        for (int i = 0; i < m_count && !m_ice; ++i) {
            IceAcceptStatus status;
            if (isReady(::IceGetListenConnectionNumber(m_listeners[i])))
                m_ice = ::IceAcceptConnection(m_listeners[i], &status);
        }
        // Handles what has arrived so far. When the connection closes or breaks, m_ice becomes
        // null, which ends this loop before the descriptor is asked for again.
        while (m_ice && isReady(::IceConnectionNumber(m_ice)))
            if (::IceProcessMessages(m_ice, nullptr, nullptr) != IceProcessMessagesSuccess) m_ice = nullptr;
    }

private:
    // The mask has the bit of each callback: the last is 1 << 9, and (1 << 10) - 1 = 1023 sets all
    // ten. SMlib wants a function for each, so those with nothing to do are empty.
    static Status join(SmsConn program, SmPointer self, unsigned long* mask, SmsCallbacks* does, char**) {
        static_cast<SessionManager*>(self)->m_program = program;
        *mask = (SmsGetPropertiesProcMask << 1) - 1;
        *does = {};
        // The program gets its ID and is asked for a first save at once; the end of that save
        // makes hasProgram() true.
        does->register_client.callback = [](SmsConn program, SmPointer, char*) -> Status {
            ::SmsRegisterClientReply(program, ::SmsGenerateClientID(program));
            ::SmsSaveYourself(program, SmSaveLocal, False, SmInteractStyleNone, False);
            return True;
        };
        does->interact_request.callback = [](SmsConn program, SmPointer, int) { ::SmsInteract(program); };
        does->interact_done.callback = [](SmsConn, SmPointer, Bool) {};
        does->save_yourself_request.callback = [](SmsConn, SmPointer, int, Bool, int, Bool, Bool) {};
        // There is no other program to wait for, so the second phase may begin at once.
        does->save_yourself_phase2_request.callback = [](SmsConn program, SmPointer) {
            ::SmsSaveYourselfPhase2(program);
        };
        does->save_yourself_done.callback = [](SmsConn program, SmPointer self, Bool) {
            ++static_cast<SessionManager*>(self)->m_saved;
            ::SmsSaveComplete(program);
        };
        // Only this callback uses its manager_data; for the others it stays null.
        does->save_yourself_done.manager_data = self;
        does->close_connection.callback = [](SmsConn, SmPointer, int, char**) {};
        does->set_properties.callback = [](SmsConn, SmPointer, int, SmProp**) {};
        does->delete_properties.callback = [](SmsConn, SmPointer, int, char**) {};
        does->get_properties.callback = [](SmsConn program, SmPointer) { ::SmsReturnProperties(program, 0, nullptr); };
        return True;
    }

    int m_count = 0, m_saved = 0;
    IceListenObj* m_listeners = nullptr;
    IceConn m_ice = nullptr;
    SmsConn m_program = nullptr;
};
