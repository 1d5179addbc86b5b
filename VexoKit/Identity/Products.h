/*
 * Lists products, applications and commands as macros that generate code from one source. A user
 * passes three macros of its own, and a list calls them for its entries in order; the two combined
 * lists at the end only join the three partial ones. An app's commands stand side by side without
 * commas, so they arrive as one argument, which the app macro may place or drop. The command macro
 * must accept two or three arguments, since the command line is optional. A list is one logical
 * line held together by backslashes: a // comment inside would swallow the entries after it.
 */
#pragma once

// The product line, once. `product` names a product; `app` names one that takes part in the suite, with its symbol and
// the commands that it carries out: each with its style and, where its command-line tool can do the work, the tool's
// arguments. Names and their order are what files and peers know them by: append, don't rename.
//
// In arguments, {name|payload} is the first of the command's texts that is there and not used yet, without which there
// is no command line; [payload] is left out where it is missing, [--title:name] with its option; {payload=25} has a
// default. {pid} is the process aimed at, {switch} is on, off or toggle, {path} and {query} are two texts in one. What
// follows " / " serves where the first form fails.
// clang-format off
#define VEXO_PRODUCTIVITY_PRODUCTS(product, app, command) \
    app(vexoNotes, "note.text", \
        command(notesOpen, openUI) \
        command(notesQuickNote, overlayOrMiniUI) \
        command(notesCreate, headlessFeature, "create {payload} --json [--title:name] / create --empty") \
        command(notesSearch, headlessFeature, "search [payload|name] --json")) \
    app(vexoPlanner, "checklist", \
        command(plannerOpen, openUI) \
        command(plannerMiniPanel, overlayOrMiniUI) \
        command(plannerAddTask, headlessFeature, "add {payload} --json") \
        command(plannerToday, headlessFeature, "tasks today --json")) \
    app(vexoFocus, "timer", \
        command(focusOpen, openUI) \
        command(focusMiniTimer, overlayOrMiniUI) \
        command(focusStart, headlessFeature, "start {payload=25}") \
        command(focusStop, headlessFeature, "timer stop")) \
    app(vexoCalendar, "calendar", \
        command(calendarOpen, openUI) \
        command(calendarAgenda, headlessFeature, "agenda --json")) \
    product(vexoContacts) \
    product(vexoMail) \
    app(vexoWriter, "doc.text", \
        command(writerOpen, openUI)) \
    app(vexoTables, "tablecells", \
        command(tablesOpen, openUI)) \
    product(vexoSlides) \
    product(vexoOutline) \
    product(vexoDiagrams) \
    product(vexoWhiteboard) \
    app(vexoReader, "book", \
        command(readerOpen, openUI) \
        command(readerExtractText, headlessFeature, "text {payload|name} --json")) \
    app(vexoScanner, "doc.viewfinder", \
        command(scannerOpen, openUI) \
        command(scannerCapture, headlessFeature)) \
    product(vexoForms) \
    product(vexoInvoices) \
    product(vexoBudget) \
    product(vexoTimesheet) \
    product(vexoHabits) \
    product(vexoDiary) \
    product(vexoDictionary) \
    app(vexoTranslator, "character.bubble", \
        command(translatorOpen, openUI) \
        command(translatorPopup, overlayOrMiniUI) \
        command(translatorTranslate, headlessFeature, "translate {payload|name} --to en")) \
    app(vexoCalculator, "function", \
        command(calculatorOpen, openUI) \
        command(calculatorPopup, overlayOrMiniUI) \
        command(calculatorEvaluate, headlessFeature, "evaluate {payload} --json")) \
    app(vexoClipboard, "doc.on.clipboard", \
        command(clipboardOpen, openUI) \
        command(clipboardHistory, overlayOrMiniUI) \
        command(clipboardList, headlessFeature, "list --json") \
        command(clipboardCopy, headlessFeature, "copy {payload}") \
        command(clipboardRecording, headlessFeature, "record {switch} --json")) \
    app(vexoSnippets, "text.badge.plus", \
        command(snippetsOpen, openUI) \
        command(snippetsPicker, overlayOrMiniUI) \
        command(snippetsExpand, headlessFeature, "expand {payload|name} --json")) \
    app(vexoLauncher, "command", \
        command(launcherOpen, openUI) \
        command(launcherPrompt, overlayOrMiniUI)) \
    app(vexoBookmarks, "bookmark.fill", \
        command(bookmarksOpen, openUI) \
        command(bookmarksAdd, headlessFeature, "add {payload} --json")) \
    app(vexoSearch, "magnifyingglass", \
        command(searchOpen, openUI) \
        command(searchFind, headlessFeature, "find {payload} --json")) \
    product(vexoRecipes) \
    product(vexoFlashcards) \
    product(vexoClock)

// This list comes second in VEXO_PRODUCTS but last in VEXO_SUITE: vexoMixer follows vexoClock in
// the one and vexoPower in the other. An entry added at its end therefore moves the system
// products back in VEXO_PRODUCTS, but moves nothing in VEXO_SUITE. Only vexoMixer and vexoMusic
// are apps here, so the other names never reach the app macro. Turning a product into an app keeps
// its place among the products, but puts its commands before those of later apps. For mixerMute, a
// payload of "Browser" gives "mute Browser --json"; with neither payload nor name there is no
// command line.
#define VEXO_MEDIA_PRODUCTS(product, app, command) \
    app(vexoMixer, "slider.horizontal.3", \
        command(mixerOpen, openUI) \
        command(mixerPanel, overlayOrMiniUI) \
        command(mixerStatus, headlessFeature) \
        command(mixerSetVolume, headlessFeature) \
        command(mixerMute, headlessFeature, "mute {payload|name} --json") \
        command(mixerSetOutput, headlessFeature)) \
    app(vexoMusic, "music.note", \
        command(musicOpen, openUI) \
        command(musicMiniPlayer, overlayOrMiniUI) \
        command(musicPlayPause, headlessFeature) \
        command(musicNext, headlessFeature) \
        command(musicPrevious, headlessFeature) \
        command(musicNowPlaying, headlessFeature, "now --json")) \
    product(vexoVideo) \
    product(vexoPhotos) \
    product(vexoPaint) \
    product(vexoVector) \
    product(vexoRecorder) \
    product(vexoScreencast) \
    product(vexoCamera) \
    product(vexoConverter) \
    product(vexoSubtitles) \
    product(vexoPodcasts) \
    product(vexoRadio) \
    product(vexoSynth) \
    product(vexoAnimation) \
    product(vexoColors) \
    product(vexoFonts) \
    product(vexoPanorama)

// Every entry here is an app; the unused product parameter keeps the three lists callable in the
// same way. Don't take an app's first command for the one that opens it: vexoVM begins with the
// headless vmRefresh. By the rules above, vmCreateSnapshot with the name "dev" and the payload
// "before" gives "snapshot dev before"; with the payload "dev" alone, the first slot uses it up
// and the second is left out: "snapshot dev". Without a payload, logsTail falls back to "tail 50
// --json". The order inside braces matters: processesInspect prefers the pid to a name, and a name
// to the payload.
#define VEXO_SYSTEM_PRODUCTS(product, app, command) \
    app(vexoTerminal, "terminal.fill", \
        command(terminalOpen, openUI)) \
    app(vexoContainers, "shippingbox.fill", \
        command(containersOpen, openUI) \
        command(containersList, headlessFeature, "list --json") \
        command(containersStart, headlessFeature, "start {name|payload} --json") \
        command(containersStop, headlessFeature)) \
    app(vexoDownloads, "arrow.down.circle.fill", \
        command(downloadsOpen, openUI) \
        command(downloadsAdd, headlessFeature, "add {payload|name} / list --all") \
        command(downloadsList, headlessFeature, "list --json") \
        command(downloadsPause, headlessFeature, "pause {switch} --json")) \
    app(vexoTransfer, "arrow.up.arrow.down", \
        command(transferOpen, openUI) \
        command(transferUpload, headlessFeature)) \
    app(vexoFiles, "folder.fill", \
        command(filesOpen, openUI)) \
    app(vexoArchive, "archivebox.fill", \
        command(archiveOpen, openUI) \
        command(archiveExtract, headlessFeature, "extract {payload|name} --json") \
        command(archiveCreate, headlessFeature)) \
    app(vexoBackup, "externaldrive.fill.badge.timemachine", \
        command(backupOpen, openUI) \
        command(backupRun, headlessFeature, "run --json")) \
    app(vexoCleaner, "sparkles", \
        command(cleanerOpen, openUI) \
        command(cleanerScan, headlessFeature)) \
    app(vexoDisks, "internaldrive.fill", \
        command(disksOpen, openUI) \
        command(disksUsage, headlessFeature, "usage [payload|name] --json")) \
    app(vexoDuplicates, "doc.on.doc", \
        command(duplicatesOpen, openUI)) \
    app(vexoRenamer, "pencil", \
        command(renamerOpen, openUI)) \
    app(vexoSync, "arrow.triangle.2.circlepath", \
        command(syncOpen, openUI) \
        command(syncRun, headlessFeature, "run [name|payload] --json")) \
    app(vexoEditor, "chevron.left.forwardslash.chevron.right", \
        command(editorOpen, openUI)) \
    app(vexoCompare, "square.split.2x1", \
        command(compareOpen, openUI)) \
    app(vexoRepository, "arrow.triangle.branch", \
        command(repositoryOpen, openUI) \
        command(repositoryStatus, headlessFeature, "status [payload|name] --json")) \
    app(vexoDatabase, "cylinder.split.1x2", \
        command(databaseOpen, openUI) \
        command(databaseQuery, headlessFeature, "query {path} {query} --json") \
        command(databaseExport, headlessFeature, "export {path} {query} --json")) \
    app(vexoRequests, "paperplane.fill", \
        command(requestsOpen, openUI)) \
    app(vexoLogs, "doc.text.magnifyingglass", \
        command(logsOpen, openUI) \
        command(logsTail, headlessFeature, "tail {payload=50} --json")) \
    app(vexoPackages, "cube.box.fill", \
        command(packagesOpen, openUI) \
        command(packagesUpdates, headlessFeature)) \
    app(vexoFirewall, "shield.lefthalf.filled", \
        command(firewallOpen, openUI) \
        command(firewallSwitch, headlessFeature, "filter {switch} --json")) \
    app(vexoPasswords, "lock.fill", \
        command(passwordsOpen, openUI) \
        command(passwordsGenerate, headlessFeature)) \
    app(vexoKeys, "key.fill", \
        command(keysOpen, openUI)) \
    app(vexoRemote, "display", \
        command(remoteOpen, openUI)) \
    app(vexoSensors, "thermometer", \
        command(sensorsOpen, openUI)) \
    app(vexoScheduler, "clock.fill", \
        command(schedulerOpen, openUI)) \
    app(vexoArranger, "rectangle.split.3x1", \
        command(arrangerOpen, openUI)) \
    app(vexoVM, "desktopcomputer.and.macbook", \
        command(vmRefresh, headlessFeature, "list --json") \
        command(vmStartMachine, headlessFeature, "start {name|payload} --headless") \
        command(vmStopMachine, headlessFeature, "stop {name|payload}") \
        command(vmCreateSnapshot, headlessFeature, "snapshot {name|payload} [payload]") \
        command(vmLaunchBurner, openUI)) \
    app(vexoMemory, "memorychip", \
        command(memoryOpenDiskLab, openUI) \
        command(memoryGauge, overlayOrMiniUI) \
        command(memoryStatus, headlessFeature, "status --json") \
        command(memorySmartOffload, headlessFeature, "offload --json") \
        command(memoryFreeze, headlessFeature) \
        command(memoryThawAll, headlessFeature, "thaw --all --json")) \
    app(vexoMonitor, "chart.bar.fill", \
        command(monitorOpen, openUI) \
        command(monitorOverlay, overlayOrMiniUI) \
        command(monitorStatus, headlessFeature, "status --json") \
        command(monitorProcessor, headlessFeature) \
        command(monitorDisks, headlessFeature) \
        command(monitorTemperatures, headlessFeature)) \
    app(vexoProcesses, "list.bullet.rectangle", \
        command(processesOpen, openUI) \
        command(processesList, headlessFeature, "list --json") \
        command(processesInspect, headlessFeature, "inspect {pid|name|payload} --json") \
        command(processesEnd, headlessFeature, "end {pid} --json [--name:name]") \
        command(processesProblems, overlayOrMiniUI) \
        command(processesMiniList, overlayOrMiniUI)) \
    app(vexoNetwork, "network", \
        command(networkOpen, openUI) \
        command(networkStatus, headlessFeature, "status --json") \
        command(networkLookup, headlessFeature, "lookup {payload}") \
        command(networkPing, headlessFeature, "ping {payload|name} --count 4") \
        command(networkPorts, headlessFeature, "ports [payload|name] --json") \
        command(networkSpeed, headlessFeature)) \
    app(vexoDisplays, "display.2", \
        command(displaysOpen, openUI) \
        command(displaysList, headlessFeature) \
        command(displaysBrightness, headlessFeature) \
        command(displaysNightLight, headlessFeature, "night {switch} --json") \
        command(displaysMirror, headlessFeature) \
        command(displaysArrange, headlessFeature)) \
    app(vexoPower, "bolt.fill", \
        command(powerOpen, openUI) \
        command(powerStatus, headlessFeature, "status --json") \
        command(powerKeepAwake, headlessFeature, "awake {switch} --json") \
        command(powerSleep, headlessFeature) \
        command(powerLockScreen, headlessFeature) \
        command(powerSchedule, headlessFeature))

// The whole line: productivity, then media, then system and network.
#define VEXO_PRODUCTS(product, app, command) \
    VEXO_PRODUCTIVITY_PRODUCTS(product, app, command) \
    VEXO_MEDIA_PRODUCTS(product, app, command) \
    VEXO_SYSTEM_PRODUCTS(product, app, command)

// The suite's applications and commands stand in an order of their own.
#define VEXO_SUITE(product, app, command) \
    VEXO_PRODUCTIVITY_PRODUCTS(product, app, command) \
    VEXO_SYSTEM_PRODUCTS(product, app, command) \
    VEXO_MEDIA_PRODUCTS(product, app, command)
// clang-format on

#define VEXO_NAME(name, ...) name,
// Swallows whatever it is given, for the kinds of entry that a user of the lists doesn't want.
// Passing VEXO_NAME for product and app and this for command turns VEXO_PRODUCTS into the bare
// names, "vexoNotes, vexoPlanner, ...", with a comma after the last one too, which an enum or a
// braced list allows. Passing this for product as well leaves the apps alone. VEXO_NAME drops
// everything after the first argument, so an app's symbol and commands vanish with it; given as
// the command macro, it would yield the commands' names instead.
#define VEXO_NOTHING(...)
