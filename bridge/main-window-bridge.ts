import { IpcChannels } from './channels'
import type { VoiceWidgetPerson } from './records/voice'
import { createBinder, type Transport } from './transport'

/** Creates `window.vostrala`, through which the main window's page calls the main process. */
export function createMainWindowBridge(transport: Transport) {
  const { request, send, subscribe } = createBinder(transport)
  const download = request(IpcChannels.updateDownload)
  const updateVoiceWidget = send(IpcChannels.voiceWidgetUpdate)
  const onSystemResume = subscribe(IpcChannels.systemResumed)
  const onVoiceWidgetRequest = subscribe(IpcChannels.voiceWidgetRequest)
  const onVisibilityChange = subscribe(IpcChannels.windowVisibility)
  let isShown = true
  onVisibilityChange((now) => (isShown = now))

  return {
    stewardRepair: {
      start: request(IpcChannels.stewardRepairStart),
      read: request(IpcChannels.stewardRepairRead),
      message: request(IpcChannels.stewardRepairMessage),
      permission: request(IpcChannels.stewardRepairPermission),
      localResult: request(IpcChannels.stewardRepairLocalResult),
      close: request(IpcChannels.stewardRepairClose),
      output: request(IpcChannels.stewardRepairOutput),
    },
    voiceKey: {
      configure: request(IpcChannels.voiceKeyConfigure),
      requestAccess: request(IpcChannels.voiceKeyRequestAccess),
      onState: subscribe(IpcChannels.voiceKeyState),
    },
    app: {
      info: request(IpcChannels.appInfo),
      startDeepDiagnostics: request(IpcChannels.deepStart),
      readDeepDiagnostics: request(IpcChannels.deepRead),
      cancelDeepDiagnostics: request(IpcChannels.deepCancel),
      startNetworkTest: request(IpcChannels.networkTestStart),
      currentNetworkTest: request(IpcChannels.networkTestCurrent),
      readNetworkTest: request(IpcChannels.networkTestRead),
      cancelNetworkTest: request(IpcChannels.networkTestCancel),
      uploadNetworkTest: request(IpcChannels.networkTestUpload),
      reportLowRating: send(IpcChannels.reportLowRating),
      uploadDiagnostics: request(IpcChannels.uploadDiagnostics),
      quit: send(IpcChannels.appQuit),
      openExternal: request(IpcChannels.openExternal),
      openPaymentWindow: request(IpcChannels.openPaymentWindow),
      closePaymentWindow: request(IpcChannels.closePaymentWindow),
      openCloudPanel: request(IpcChannels.openCloudPanel),
      openCloudHostWeb: request(IpcChannels.openCloudHostWeb),
      copyText: request(IpcChannels.copyText),
      popupMenu: request(IpcChannels.popupMenu),
      diagnosticEvent: send(IpcChannels.diagnosticEvent),
      voiceTrace: send(IpcChannels.voiceTrace),
      askMicrophone: request(IpcChannels.askMicrophone),
      listMatchCaptureSources: request(IpcChannels.listMatchCaptureSources),
      selectMatchCaptureSource: request(IpcChannels.selectMatchCaptureSource),
      openMicrophoneSettings: request(IpcChannels.openMicrophoneSettings),
      openBackgroundServiceSettings: request(IpcChannels.openBackgroundServiceSettings),
      takeJoinCode: request(IpcChannels.takeJoinCode),
      saveImage: request(IpcChannels.saveImage),
      copyImage: request(IpcChannels.copyImage),
      readImage: request(IpcChannels.readImage),
      reportError: request(IpcChannels.reportError),
      getOnlineSession: request(IpcChannels.getOnlineSession),
      getOnlineResume: request(IpcChannels.getOnlineResume),
      setOnlineSession: request(IpcChannels.setOnlineSession),
      reportLifecycle: request(IpcChannels.reportLifecycle),
      onSystemResume: (callback: () => void) => onSystemResume(() => callback()),
    },
    catalog: {
      get: request(IpcChannels.catalogGet),
      refresh: request(IpcChannels.catalogRefresh),
      onChanged: subscribe(IpcChannels.catalogChanged),
    },
    prefs: {
      get: request(IpcChannels.prefsGet),
      set: request(IpcChannels.prefsSet),
    },
    notifications: {
      show: request(IpcChannels.notificationShow),
      configure: send(IpcChannels.notificationConfigure),
      view: send(IpcChannels.notificationView),
      read: send(IpcChannels.notificationRead),
    },
    voiceWidget: {
      available: request(IpcChannels.voiceWidgetAvailable),
      screenPermission: request(IpcChannels.voiceWidgetScreenPermission),
      requestScreenPermission: request(IpcChannels.voiceWidgetRequestScreenPermission),
      openScreenSettings: request(IpcChannels.voiceWidgetOpenScreenSettings),
      update: (people: VoiceWidgetPerson[], connected: boolean, roomJoined: boolean) =>
        updateVoiceWidget({ people, connected, roomJoined }),
      onRequest: (callback: () => void) => onVoiceWidgetRequest(() => callback()),
    },
    games: {
      probe: request(IpcChannels.gamesProbe),
      launch: request(IpcChannels.gamesLaunch),
      pick: request(IpcChannels.gamesPick),
      clearPick: request(IpcChannels.gamesClearPick),
    },
    chatCache: {
      get: request(IpcChannels.chatCacheGet),
      set: request(IpcChannels.chatCacheSet),
    },
    peopleCache: {
      get: request(IpcChannels.peopleCacheGet),
      set: request(IpcChannels.peopleCacheSet),
    },
    social: {
      open: request(IpcChannels.socialOpen),
      onNavigate: subscribe(IpcChannels.socialNavigate),
    },
    overlay: {
      want: request(IpcChannels.overlayWant),
      leave: request(IpcChannels.overlayLeave),
      state: request(IpcChannels.overlayState),
      diagnose: request(IpcChannels.overlayDiagnose),
      testPeer: request(IpcChannels.overlayTestPeer),
      repairHelper: request(IpcChannels.overlayRepairHelper),
      onRepairProgress: subscribe(IpcChannels.overlayRepairProgress),
      onStateChange: subscribe(IpcChannels.overlayStateChanged),
      onReport: subscribe(IpcChannels.overlayReport),
      onTrace: subscribe(IpcChannels.overlayTrace),
      setQualityAnchor: request(IpcChannels.overlayQualityAnchor),
    },
    window: {
      setTitleBarHeight: send(IpcChannels.windowSetTitleBarHeight),
      minimize: send(IpcChannels.windowMinimize),
      toggleMaximize: send(IpcChannels.windowToggleMaximize),
      isMaximized: request(IpcChannels.windowIsMaximized),
      onMaximizedChange: subscribe(IpcChannels.windowMaximizedChanged),
      close: send(IpcChannels.windowClose),
      /** Calls back whenever the window is shown or hidden, and at once if it is already hidden. */
      onVisibilityChange(callback: (isShown: boolean) => void) {
        if (!isShown) callback(false)
        return onVisibilityChange(callback)
      },
    },
    shell: { setState: send(IpcChannels.shellState) },
    tray: {
      setState: send(IpcChannels.trayState),
      onCommand: subscribe(IpcChannels.trayCommand),
    },
    deeplink: {
      take: request(IpcChannels.deeplinkTake),
      onOpen: subscribe(IpcChannels.deeplinkOpen),
    },
    update: {
      state: request(IpcChannels.updateState),
      download: () => download(),
      downloadInternal: () => download('internal'),
      install: send(IpcChannels.updateInstall),
      onStateChange: subscribe(IpcChannels.updateStateChanged),
    },
  }
}

export type MainWindowBridge = ReturnType<typeof createMainWindowBridge>
