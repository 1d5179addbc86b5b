#pragma once

// The product line, once. `product` names a product; `app` names one that takes part in the suite, with its symbol and
// the commands that it carries out. Names and their order are what files and peers know them by: append, don't rename.
// clang-format off
#define VEXO_PRODUCTIVITY_PRODUCTS(product, app, command) \
    app(vexoNotes, "note.text", command(notesOpen, openUI) command(notesQuickNote, overlayOrMiniUI) \
        command(notesCreate, headlessFeature) command(notesSearch, headlessFeature)) \
    app(vexoPlanner, "checklist", command(plannerOpen, openUI) command(plannerMiniPanel, overlayOrMiniUI) \
        command(plannerAddTask, headlessFeature) command(plannerToday, headlessFeature)) \
    app(vexoFocus, "timer", command(focusOpen, openUI) command(focusMiniTimer, overlayOrMiniUI) \
        command(focusStart, headlessFeature) command(focusStop, headlessFeature)) \
    app(vexoCalendar, "calendar", command(calendarOpen, openUI) command(calendarAgenda, headlessFeature)) \
    product(vexoContacts) \
    product(vexoMail) \
    app(vexoWriter, "doc.text", command(writerOpen, openUI)) \
    app(vexoTables, "tablecells", command(tablesOpen, openUI)) \
    product(vexoSlides) \
    product(vexoOutline) \
    product(vexoDiagrams) \
    product(vexoWhiteboard) \
    app(vexoReader, "book", command(readerOpen, openUI) command(readerExtractText, headlessFeature)) \
    app(vexoScanner, "doc.viewfinder", command(scannerOpen, openUI) command(scannerCapture, overlayOrMiniUI)) \
    product(vexoForms) \
    product(vexoInvoices) \
    product(vexoBudget) \
    product(vexoTimesheet) \
    product(vexoHabits) \
    product(vexoDiary) \
    product(vexoDictionary) \
    app(vexoTranslator, "character.bubble", command(translatorOpen, openUI) \
        command(translatorPopup, overlayOrMiniUI) command(translatorTranslate, headlessFeature)) \
    app(vexoCalculator, "function", command(calculatorOpen, openUI) command(calculatorPopup, overlayOrMiniUI) \
        command(calculatorEvaluate, headlessFeature)) \
    app(vexoClipboard, "doc.on.clipboard", command(clipboardOpen, openUI) \
        command(clipboardHistory, overlayOrMiniUI) command(clipboardList, headlessFeature) \
        command(clipboardCopy, headlessFeature) command(clipboardRecording, headlessFeature)) \
    app(vexoSnippets, "text.badge.plus", command(snippetsOpen, openUI) command(snippetsPicker, overlayOrMiniUI) \
        command(snippetsExpand, headlessFeature)) \
    app(vexoLauncher, "command", command(launcherOpen, openUI) command(launcherPrompt, overlayOrMiniUI)) \
    app(vexoBookmarks, "bookmark.fill", command(bookmarksOpen, openUI) command(bookmarksAdd, headlessFeature)) \
    app(vexoSearch, "magnifyingglass", command(searchOpen, openUI) command(searchFind, headlessFeature)) \
    product(vexoRecipes) \
    product(vexoFlashcards) \
    product(vexoClock)

#define VEXO_MEDIA_PRODUCTS(product, app, command) \
    app(vexoMixer, "slider.horizontal.3", command(mixerOpen, openUI) command(mixerPanel, overlayOrMiniUI) \
        command(mixerStatus, headlessFeature) command(mixerSetVolume, headlessFeature) \
        command(mixerMute, headlessFeature) command(mixerSetOutput, headlessFeature)) \
    app(vexoMusic, "music.note", command(musicOpen, openUI) command(musicMiniPlayer, overlayOrMiniUI) \
        command(musicPlayPause, headlessFeature) command(musicNext, headlessFeature) \
        command(musicPrevious, headlessFeature) command(musicNowPlaying, headlessFeature)) \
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

#define VEXO_SYSTEM_PRODUCTS(product, app, command) \
    app(vexoTerminal, "terminal.fill", command(terminalOpen, openUI)) \
    app(vexoContainers, "shippingbox.fill", command(containersOpen, openUI) command(containersList, headlessFeature) \
        command(containersStart, headlessFeature) command(containersStop, headlessFeature)) \
    app(vexoDownloads, "arrow.down.circle.fill", command(downloadsOpen, openUI) \
        command(downloadsAdd, headlessFeature) command(downloadsList, headlessFeature) \
        command(downloadsPause, headlessFeature)) \
    app(vexoTransfer, "arrow.up.arrow.down", command(transferOpen, openUI) command(transferUpload, headlessFeature)) \
    app(vexoFiles, "folder.fill", command(filesOpen, openUI)) \
    app(vexoArchive, "archivebox.fill", command(archiveOpen, openUI) command(archiveExtract, headlessFeature) \
        command(archiveCreate, headlessFeature)) \
    app(vexoBackup, "externaldrive.fill.badge.timemachine", command(backupOpen, openUI) \
        command(backupRun, headlessFeature)) \
    app(vexoCleaner, "sparkles", command(cleanerOpen, openUI) command(cleanerScan, headlessFeature)) \
    app(vexoDisks, "internaldrive.fill", command(disksOpen, openUI) command(disksUsage, headlessFeature)) \
    app(vexoDuplicates, "doc.on.doc", command(duplicatesOpen, openUI)) \
    app(vexoRenamer, "pencil", command(renamerOpen, openUI)) \
    app(vexoSync, "arrow.triangle.2.circlepath", command(syncOpen, openUI) command(syncRun, headlessFeature)) \
    app(vexoEditor, "chevron.left.forwardslash.chevron.right", command(editorOpen, openUI)) \
    app(vexoCompare, "square.split.2x1", command(compareOpen, openUI)) \
    app(vexoRepository, "arrow.triangle.branch", command(repositoryOpen, openUI) \
        command(repositoryStatus, headlessFeature)) \
    app(vexoDatabase, "cylinder.split.1x2", command(databaseOpen, openUI) command(databaseQuery, headlessFeature) \
        command(databaseExport, headlessFeature)) \
    app(vexoRequests, "paperplane.fill", command(requestsOpen, openUI)) \
    app(vexoLogs, "doc.text.magnifyingglass", command(logsOpen, openUI) command(logsTail, headlessFeature)) \
    app(vexoPackages, "cube.box.fill", command(packagesOpen, openUI) command(packagesUpdates, headlessFeature)) \
    app(vexoFirewall, "shield.lefthalf.filled", command(firewallOpen, openUI) command(firewallSwitch, headlessFeature)) \
    app(vexoPasswords, "lock.fill", command(passwordsOpen, openUI) command(passwordsGenerator, overlayOrMiniUI)) \
    app(vexoKeys, "key.fill", command(keysOpen, openUI)) \
    app(vexoRemote, "display", command(remoteOpen, openUI)) \
    app(vexoSensors, "thermometer", command(sensorsOpen, openUI)) \
    app(vexoScheduler, "clock.fill", command(schedulerOpen, openUI)) \
    app(vexoArranger, "rectangle.split.3x1", command(arrangerOpen, openUI)) \
    app(vexoVM, "desktopcomputer.and.macbook", command(vmRefresh, headlessFeature) \
        command(vmStartMachine, headlessFeature) command(vmStopMachine, headlessFeature) \
        command(vmCreateSnapshot, headlessFeature) command(vmLaunchBurner, openUI)) \
    app(vexoMemory, "memorychip", command(memoryOpen, openUI) command(memoryGauge, overlayOrMiniUI) \
        command(memoryStatus, headlessFeature) command(memoryReclaim, headlessFeature) \
        command(memoryFreeze, headlessFeature) command(memoryThaw, headlessFeature)) \
    app(vexoMonitor, "chart.bar.fill", command(monitorOpen, openUI) command(monitorOverlay, overlayOrMiniUI) \
        command(monitorStatus, headlessFeature) command(monitorProcessor, headlessFeature) \
        command(monitorDisks, headlessFeature) command(monitorTemperatures, headlessFeature)) \
    app(vexoProcesses, "list.bullet.rectangle", command(processesOpen, openUI) command(processesList, headlessFeature) \
        command(processesInspect, headlessFeature) command(processesEnd, headlessFeature) \
        command(processesSuspend, headlessFeature) command(processesResume, headlessFeature)) \
    app(vexoNetwork, "network", command(networkOpen, openUI) command(networkStatus, headlessFeature) \
        command(networkLookup, headlessFeature) command(networkPing, headlessFeature) \
        command(networkPorts, headlessFeature) command(networkSpeed, headlessFeature)) \
    app(vexoDisplays, "display.2", command(displaysOpen, openUI) command(displaysList, headlessFeature) \
        command(displaysBrightness, headlessFeature) command(displaysNightLight, headlessFeature) \
        command(displaysMirror, headlessFeature) command(displaysArrange, headlessFeature)) \
    app(vexoPower, "bolt.fill", command(powerOpen, openUI) command(powerStatus, headlessFeature) \
        command(powerKeepAwake, headlessFeature) command(powerSleep, headlessFeature) \
        command(powerLockScreen, headlessFeature) command(powerSchedule, headlessFeature))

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
#define VEXO_NOTHING(...)
