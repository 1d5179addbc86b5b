/*
 * Answers Qt's requests for translations in the context "Platform" with VexoKit's texts, so that
 * messages which the layer below writes in English can reach people in our languages.
 * installPlatformTexts hangs one translator on the application object. From then on, a lookup in
 * that context finds the Turkish wording in a built-in table, hands it to vexoText together with
 * the English one, and returns the result. Requests in other contexts, and those made on a thread
 * that is already inside such a lookup, get a null string, at which Qt goes on to its other
 * translators and finally to the English source text.
 */
#include "VexoKit/Texts/PlatformTexts.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoKit/Texts/VexoTextInEnglish.h"
#include <QTranslator>

namespace {

// The keys are the English source texts, byte for byte as they are passed to Qt. A message that is
// reworded below needs the same change here, down to its full stop, or its entry is no longer
// found. Markers go by number and not by place: "No way to port %1 of %2." has %2 first in
// Turkish, and the port still lands in %1. A translation must therefore keep the numbers of its
// key, in whatever order its grammar wants.
const QHash<QByteArray, QString>& turkishTexts() {
    // Built at the first call, where threads that arrive together wait for one initialization, and
    // constant afterwards, so lookups from several threads need no lock. The last group has the
    // wording that glibc's strerror gives in English; a reason worded otherwise finds no entry.
    // Where a key is split over two literals, the compiler joins them, so the space at the end of
    // the first, as in "try " before "again.", belongs to the key.
    static const QHash<QByteArray, QString> texts{
        {"Process %1 on %2 has this folder, and doesn't answer.",
         "%2 bilgisayarındaki %1 numaralı işlem bu klasörü kullanıyor ve yanıt vermiyor."},
        {"This folder isn't private to the user.", "Bu klasör kullanıcıya özel değil."},
        {"The folder can't be created: %1", "Klasör oluşturulamıyor: %1"},
        {"The folder can't be made private.", "Klasör başkalarına kapatılamıyor."},
        {"\"%1\" isn't a plain file name.", "\"%1\" düz bir dosya adı değil."},
        {"not valid JSON, from byte %1 on", "%1. bayttan itibaren geçerli JSON değil"},
        {"is missing", "eksik"},
        {"expected an object", "bir nesne bekleniyordu"},
        {"expected true or false", "true ya da false bekleniyordu"},
        {"expected a whole number in range", "aralık içinde bir tam sayı bekleniyordu"},
        {"expected a number", "bir sayı bekleniyordu"},
        {"expected a list", "bir liste bekleniyordu"},
        {"expected a text", "bir metin bekleniyordu"},
        {"\"%1\" isn't a known value", "\"%1\" bilinen bir değer değil"},
        {"expected an identifier", "bir kimlik bekleniyordu"},
        {"expected a date", "bir tarih bekleniyordu"},
        {"expected an address", "bir adres bekleniyordu"},
        {"expected base64 data", "base64 verisi bekleniyordu"},
        {"The preferences can't be locked.", "Tercihler kilitlenemiyor."},
        {"The operation timed out.", "İşlem zaman aşımına uğradı."},
        {"The server %1 redirects to an address that is not safe.",
         "%1 sunucusu güvenli olmayan bir adrese yönlendiriyor."},
        {"The transfer was cancelled.", "Aktarım iptal edildi."},
        {"The server %1 doesn't answer in time.", "%1 sunucusu zamanında yanıt vermiyor."},
        {"No safe connection to the server %1 can be made.", "%1 sunucusuna güvenli bir bağlantı kurulamıyor."},
        {"The certificate of the server %1 isn't valid on %2. If that isn't today, set this computer's clock.",
         "%1 sunucusunun sertifikası %2 tarihinde geçerli değil. Bugünün tarihi bu değilse bilgisayarın saatini "
         "ayarlayın."},
        {"The server %1 can't be reached.", "%1 sunucusuna ulaşılamıyor."},
        {"The proxy lets nobody through to the server %1.", "Vekil sunucu %1 sunucusuna geçit vermiyor."},
        {"The server %1 ended the transfer early.", "%1 sunucusu aktarımı erken bitirdi."},
        {"The server %1 sends more than is expected.", "%1 sunucusu beklenenden fazlasını gönderiyor."},
        {"The server %1 redirects without end.", "%1 sunucusu sonsuz yönlendirme yapıyor."},
        {"The server %1 refuses the download (HTTP %2).", "%1 sunucusu indirmeyi reddediyor (HTTP %2)."},
        {"The server %1 sends another part than was asked for.", "%1 sunucusu istenenden başka bir parça gönderiyor."},
        {"The server %1 sends a web page in place of the file.",
         "%1 sunucusu dosya yerine bir web sayfası gönderiyor."},
        {"The data can't be encrypted or decrypted.", "Veri şifrelenemiyor ya da çözülemiyor."},
        {"The system gives no random numbers.", "Sistem rastgele sayı vermiyor."},
        {"The guest's memory could not be transferred: %1", "Misafirin belleği aktarılamadı: %1"},
        {"A part of it is missing, as after a copy that was cut off. Copy the machine here again.",
         "Bir bölümü eksik, kopyalama yarıda kalmış olabilir. Makineyi buraya yeniden kopyalayın."},
        {"This QEMU can't wall its guest off. Install your distribution's package.",
         "Bu QEMU misafirini diğer makinelerden ayrı tutamıyor. Dağıtımınızınkini kurun."},
        {"A link leads there out of a folder that guests can change. Choose the place itself, or remove the link.",
         "Oraya, misafirlerin değiştirebildiği bir klasörden çıkan bir bağlantı götürüyor. Yerin kendisini seçin ya da "
         "bağlantıyı kaldırın."},
        {"This isn't a file.", "Bu bir dosya değil."},
        {"All files", "Tüm dosyalar"},
        {"Another program uses this disk: %1", "Bu diski başka bir program kullanıyor: %1"},
        {"The guest's firmware doesn't start.", "Misafirin bellenimi başlamıyor."},
        {"The virtual machine has ended.", "Sanal makine sona erdi."},
        {"The memory could not be transferred.", "Bellek aktarılamadı."},
        {"The virtual machine's memory is being saved.", "Sanal makinenin belleği kaydediliyor."},
        {"These disks can't be reached: %1", "Şu disklere ulaşılamıyor: %1"},
        {"no saved memory", "kayıtlı bellek yok"},
        {"It holds %1 GB of memory, and this computer has only %2 GB left. Close other programs or machines and try "
         "again.",
         "%1 GB bellek kullanıyor, bu bilgisayarda ise yalnızca %2 GB boş. Başka programları veya makineleri kapatıp "
         "yeniden deneyin."},
        {"no UEFI variables", "UEFI değişkenleri yok"},
        {"the UEFI variables don't fit", "UEFI değişkenleri sığmıyor"},
        {"The guest doesn't let go of a device.", "Misafir bir aygıtı bırakmıyor."},
        {"The slot of the shared folders doesn't answer.", "Paylaşılan klasörlerin yuvası yanıt vermiyor."},
        {"The virtual machine's process has ended.", "Sanal makinenin işlemi sona erdi."},
        {"%1: the path is too long for a socket.", "%1: yol bir soket için çok uzun."},
        {"%1: no virtual machine answers.", "%1: yanıt veren bir sanal makine yok."},
        {"%1: the virtual machine doesn't answer.", "%1: sanal makine yanıt vermiyor."},
        {"No way to port %1 of %2.", "%2 adresinin %1 portuna yol yok."},
        {"The copy of the disk was given up.", "Diskin kopyalanmasından vazgeçildi."},
        {"The virtual machine is not running.", "Sanal makine çalışmıyor."},
        {"The virtual machine is running already.", "Sanal makine zaten çalışıyor."},
        {"The virtual machine was stopped while it started.", "Sanal makine başlarken durduruldu."},
        {"The virtual machine can't do that now.", "Sanal makine bunu şu anda yapamaz."},
        {"The virtual machine has no device for folders.", "Sanal makinenin klasörler için aygıtı yok."},
        {"The virtual machine has no display.", "Sanal makinenin ekranı yok."},
        {"The virtual machine can't be saved now.", "Sanal makine şu anda kaydedilemez."},
        {"The saved memory belongs to other hardware.", "Kayıtlı bellek başka bir donanıma ait."},
        {"None of the UEFI firmware on this computer suits the machine.",
         "Bu bilgisayardaki UEFI bellenimlerinin hiçbiri makineye uymuyor."},
        {"These disks have changed since it was saved: %1", "Kaydedildiğinden beri bu diskler değişti: %1"},
        {"Its memory was saved while KVM ran it, and KVM is not available now.",
         "Belleği KVM ile çalışırken kaydedildi, ama KVM şu anda kullanılamıyor."},
        {"It was saved on a network bridge, which this computer doesn't have now.",
         "Bir ağ köprüsündeyken kaydedildi; bu bilgisayarda şu anda o köprü yok."},
        {"It was saved on a computer with another processor (%1). This one (%2) lacks what the guest uses.",
         "Başka işlemcili bir bilgisayarda kaydedildi (%1). Buradakinde (%2) misafirin kullandığı özellikler yok."},
        {"QEMU %1 can't read the memory that QEMU %2 saves.",
         "QEMU %1, QEMU %2 sürümünün kaydettiği belleği okuyamıyor."},
        {"This computer ran out of memory, and the system ended the virtual machine.",
         "Bu bilgisayarın belleği tükendi ve sistem sanal makineyi sonlandırdı."},

        // The system's own reasons
        {"Operation not permitted", "İşleme izin verilmiyor"},
        {"No such file or directory", "Böyle bir dosya ya da klasör yok"},
        {"Input/output error", "Girdi/çıktı hatası"},
        {"No such device or address", "Böyle bir aygıt ya da adres yok"},
        {"Cannot allocate memory", "Bellek ayrılamıyor"},
        {"Permission denied", "Erişim izni yok"},
        {"Device or resource busy", "Aygıt ya da kaynak meşgul"},
        {"File exists", "Dosya zaten var"},
        {"Invalid cross-device link", "Başka bir sürücüye bağlantı kurulamaz"},
        {"No such device", "Böyle bir aygıt yok"},
        {"Not a directory", "Bir klasör değil"},
        {"Is a directory", "Bir klasör"},
        {"Invalid argument", "Geçersiz değer"},
        {"Too many open files", "Çok fazla açık dosya var"},
        {"Text file busy", "Program dosyası kullanılıyor"},
        {"File too large", "Dosya çok büyük"},
        {"No space left on device", "Sürücüde yer kalmadı"},
        {"Read-only file system", "Dosya sistemi salt okunur"},
        {"File name too long", "Dosya adı çok uzun"},
        {"Directory not empty", "Klasör boş değil"},
        {"Too many levels of symbolic links", "Çok fazla iç içe sembolik bağlantı var"},
        {"Operation not supported", "İşlem desteklenmiyor"},
        {"Address already in use", "Adres kullanımda"},
        {"Cannot assign requested address", "İstenen adres kullanılamıyor"},
        {"Network is unreachable", "Ağa ulaşılamıyor"},
        {"Connection timed out", "Bağlantı zaman aşımına uğradı"},
        {"Connection refused", "Bağlantı reddedildi"},
        {"No route to host", "Bilgisayara giden yol yok"},
        {"Transport endpoint is not connected", "Bağlantı kopmuş"},
        {"Stale file handle", "Dosya artık yerinde değil"},
        {"Disk quota exceeded", "Disk kotası aşıldı"},
    };
    return texts;
}

// Loads no translation file: the texts are worked out anew at each request and nothing is kept
// here. The overrides can be private because Qt calls them through the QTranslator interface,
// where they are public.
class PlatformTexts : public QTranslator {
    // Without a loaded file the base class would report itself empty. installTranslator would then
    // return false and send no LanguageChange event, although this translator has texts to give.
    bool isEmpty() const override { return false; }
    // Qt asks the translators one after the other, the last installed first, and takes the first
    // result that isn't null. A null string therefore means "not mine", while an empty but
    // non-null one would be shown as the translation. The disambiguation and the plural number
    // have no names here because they play no part in the choice of a text.
    QString translate(const char* context, const char* english, const char*, int) const override {
        // A damaged language pack is such a failure too, and is met on the way to its text.
        thread_local bool isTranslating = false;
        // Fetching a text can itself fail with an error whose message is asked for in this same
        // context. That inner request gets a null string and so stays English; without the check,
        // the two could call each other without end. The flag belongs to one thread, so a lookup
        // here doesn't switch off translation for another thread at the same moment. A request in
        // a context such as "QFileDialog" leaves by the second condition, untouched.
        if (isTranslating || qstrcmp(context, "Platform") != 0) return {};
        // Puts the flag back to false on every way out, an exception from vexoText included. If it
        // stayed set, this thread would get no more translations from here.
        const QScopedValueRollback guard(isTranslating, true);
        // The table is searched with the raw bytes, while vexoText gets the English as a decoded
        // string. For "is missing" the pair is "is missing" and "eksik"; for a message without an
        // entry the second text is a null string.
        const QString text = vexoText(QString::fromUtf8(english), turkishTexts().value(english));
        // Called while the flag is still set, so a request in this context from within it gets a
        // null string too. The text it receives is the very one that is returned, before any
        // values for %1 and %2 were supplied.
        vexoTextIsAReason(text);
        return text;
    }
};

} // namespace

// Needs an existing application object, which serves both as the owner and as the place of
// installation, and must run on that object's thread, since a QObject can't have a parent in
// another thread. Call it once: each further call would add another translator.
void installPlatformTexts() {
    auto* const texts = new PlatformTexts;
    // installTranslator doesn't take ownership. As a child of the application, the translator
    // lives as long as lookups can reach it and is deleted together with the application.
    texts->setParent(QCoreApplication::instance());
    QCoreApplication::installTranslator(texts);
}
