import type { RendererErrorReport } from '@vostrala/obs/records'
import type * as App from './records/app'
import type { ChatCache, PeopleCache } from './records/caches'
import type { CatalogCache, GameLaunchReply, GameLaunchState } from './records/catalog'
import type * as Diagnostics from './records/diagnostics'
import type {
  MessageNotification,
  NotificationCardSnapshot,
  NotificationCenterSnapshot,
  NotificationTarget,
} from './records/notifications'
import type * as Overlay from './records/overlay'
import type { Preferences } from './records/preferences'
import type { RepairOrigin, RepairProgressEvent, RepairResult } from './records/repair'
import type { StewardJobOutput, StewardSessionDetail } from './records/steward'
import type { UpdateState } from './records/update'
import type * as Voice from './records/voice'

// At run time a channel is only its name. The types of its arguments and its reply exist for the compiler alone.
declare const signature: unique symbol
type Channel<Kind, Name extends string, Type> = Name & { readonly [signature]?: [Kind, Name, Type] }
export type RequestChannel<Name extends string, Call> = Channel<'request', Name, Call>
export type SendChannel<Name extends string, Call> = Channel<'send', Name, Call>
export type PushChannel<Name extends string, Payload> = Channel<'push', Name, Payload>

type Call = (...args: never[]) => unknown
const request =
  <Name extends string>(name: Name) =>
  <C extends Call>() =>
    name as RequestChannel<Name, C>
const send =
  <Name extends string>(name: Name) =>
  <C extends Call>() =>
    name as SendChannel<Name, C>
const push =
  <Name extends string>(name: Name) =>
  <Payload = void>() =>
    name as PushChannel<Name, Payload>

/**
 * All channels between the main window's page and the main process. request: the page gets a reply. send: the page gets
 * no reply, and a refused message is dropped. push: the main process sends a message to the page.
 */
export const IpcChannels = {
  stewardRepairStart:
    request('steward-repair:start')<
      (
        localResult: Record<string, unknown>,
        fullAccess: boolean,
        conversationId?: number,
      ) => StewardSessionDetail
    >(),
  stewardRepairRead: request('steward-repair:read')<() => StewardSessionDetail | null>(),
  stewardRepairMessage: request('steward-repair:message')<(text: string) => void>(),
  stewardRepairPermission: request('steward-repair:permission')<(granted: boolean) => void>(),
  stewardRepairLocalResult: request('steward-repair:local-result')<
    (result: Record<string, unknown>) => void
  >(),
  stewardRepairClose: request('steward-repair:close')<() => void>(),
  stewardRepairOutput:
    request('steward-repair:output')<
      (jobId: string, stream: 'stdout' | 'stderr', offset: number) => StewardJobOutput
    >(),
  appInfo: request('app:info')<() => App.AppInfo>(),
  deepStart:
    request('app:deep-start')<
      (options: Diagnostics.DeepDiagnosticsOptions) => Diagnostics.DeepDiagnosticsReport
    >(),
  deepRead: request('app:deep-read')<(id: string) => Diagnostics.DeepDiagnosticsReport>(),
  deepCancel: request('app:deep-cancel')<(id?: string) => void>(),
  uploadDiagnostics:
    request('app:upload-diagnostics')<
      (description: string, problem?: Diagnostics.ProblemContext) => Diagnostics.DiagnosticUploadResult
    >(),
  networkTestStart: request('app:network-test-start')<() => Diagnostics.NetworkTestReport>(),
  networkTestCurrent: request('app:network-test-current')<() => Diagnostics.NetworkTestReport | null>(),
  networkTestRead: request('app:network-test-read')<(id: string) => Diagnostics.NetworkTestReport>(),
  networkTestCancel: request('app:network-test-cancel')<(id?: string) => void>(),
  networkTestUpload: request('app:network-test-upload')<(id: string) => Diagnostics.NetworkTestReport>(),
  reportLowRating: send('app:report-low-rating')<(report: Diagnostics.LowRatingReport) => void>(),
  appQuit: send('app:quit')<() => void>(),
  openExternal: request('app:open-external')<(url: string) => void>(),
  openPaymentWindow: request('app:open-payment-window')<(orderNo: string, checkoutUrl: string) => void>(),
  closePaymentWindow: request('app:close-payment-window')<(orderNo: string) => void>(),
  openCloudPanel: request('app:open-cloud-panel')<(panel: App.CloudPanelRequest) => void>(),
  openCloudHostWeb: request('app:open-cloud-host-web')<(panel: App.CloudPanelRequest) => void>(),
  copyText: request('app:copy-text')<(text: string, isInvite?: boolean) => void>(),
  popupMenu: request('app:popup-menu')<(items: App.PopupMenuItem[]) => string | null>(),
  takeJoinCode: request('app:take-join-code')<() => App.JoinCode | null>(),
  reportError: request('app:report-error')<(report: RendererErrorReport) => void>(),
  reportLifecycle: request('app:report-lifecycle')<(kind: App.LifecycleKind) => void>(),
  setOnlineSession: request('app:set-online-session')<(id: string | null) => number | null>(),
  systemResumed: push('app:system-resumed')(),
  getOnlineSession: request('app:get-online-session')<() => App.OnlineSession | null>(),
  getOnlineResume: request('app:get-online-resume')<(accountId: number) => string | null>(),
  saveImage: request('app:save-image')<(image: App.ImageToSave) => string | null>(),
  copyImage: request('app:copy-image')<(image: App.ImageToCopy) => void>(),
  readImage: request('app:read-image')<(url: string) => string>(),
  catalogGet: request('catalog:get')<() => CatalogCache>(),
  catalogRefresh: request('catalog:refresh')<() => void>(),
  catalogChanged: push('catalog:changed')<CatalogCache>(),
  diagnosticEvent: send('app:diagnostic-event')<(event: Diagnostics.RendererDiagnosticEvent) => void>(),
  voiceTrace: send('app:voice-trace')<(record: Diagnostics.VoiceTraceRecord) => void>(),
  voiceKeyConfigure: request('voice-key:configure')<(code: string | null) => Voice.VoiceKeyState>(),
  voiceKeyState: push('voice-key:state')<Voice.VoiceKeyState>(),
  voiceKeyRequestAccess: request('voice-key:request-access')<() => void>(),
  askMicrophone: request('app:ask-microphone')<() => boolean>(),
  listMatchCaptureSources: request('match-capture:list-sources')<() => App.MatchCaptureSource[]>(),
  selectMatchCaptureSource: request('match-capture:select-source')<
    (sourceId: string, audio: boolean) => { name: string; audio: boolean }
  >(),
  openMicrophoneSettings: request('app:open-microphone-settings')<() => void>(),
  openBackgroundServiceSettings: request('app:open-background-service-settings')<() => void>(),
  prefsGet: request('prefs:get')<() => Preferences>(),
  prefsSet: request('prefs:set')<(patch: Partial<Preferences>) => Preferences>(),
  notificationShow: request('notifications:show')<(notification: MessageNotification) => boolean>(),
  notificationConfigure: send('notifications:configure')<(target: NotificationTarget) => void>(),
  notificationView: send('notifications:view')<(conversationId: number | null) => void>(),
  notificationRead: send('notifications:read')<(conversationId: number, seq: number) => void>(),
  voiceWidgetUpdate: send('voice-widget:update')<(update: Voice.VoiceWidgetUpdate) => void>(),
  voiceWidgetAvailable: request('voice-widget:available')<() => boolean>(),
  voiceWidgetScreenPermission: request('voice-widget:screen-permission')<() => Voice.ScreenPermission>(),
  voiceWidgetRequestScreenPermission: request('voice-widget:request-screen-permission')<
    () => Voice.ScreenPermission
  >(),
  voiceWidgetOpenScreenSettings: request('voice-widget:open-screen-settings')<() => void>(),
  voiceWidgetRequest: push('voice-widget:request')(),
  gamesProbe: request('games:probe')<(code: string) => GameLaunchState>(),
  gamesLaunch: request('games:launch')<(code: string) => GameLaunchReply>(),
  gamesPick: request('games:pick')<(code: string) => GameLaunchState>(),
  gamesClearPick: request('games:clear-pick')<(code: string) => GameLaunchState>(),
  chatCacheGet: request('chat-cache:get')<(accountId: number) => ChatCache>(),
  chatCacheSet: request('chat-cache:set')<(accountId: number, patch: Partial<ChatCache>) => ChatCache>(),
  peopleCacheGet: request('people-cache:get')<(accountId: number) => PeopleCache>(),
  peopleCacheSet: request('people-cache:set')<(accountId: number, cache: PeopleCache) => PeopleCache>(),
  socialOpen: request('social:open')<(navigation: App.SocialNavigation) => void>(),
  shellState: send('shell:set-state')<(state: App.ShellState) => void>(),
  socialNavigate: push('social:navigate')<App.SocialNavigation>(),
  overlayWant:
    request('overlay:want')<
      (target: Overlay.OverlayTarget | null, force?: boolean) => Overlay.OverlayState
    >(),
  overlayLeave: request('overlay:leave')<(roomId?: string) => Overlay.OverlayState | null>(),
  overlayState: request('overlay:state')<() => Overlay.OverlayState>(),
  overlayDiagnose:
    request('overlay:diagnose')<(requirements: Record<string, unknown>) => Overlay.OverlayFinding[]>(),
  overlayTestPeer: request('overlay:test-peer')<(roomId: string, peerIp: string) => Overlay.PeerTestReport>(),
  overlayRepairHelper: request('overlay:repair-helper')<(origin: RepairOrigin) => RepairResult>(),
  overlayRepairProgress: push('overlay:repair-progress')<RepairProgressEvent>(),
  overlayStateChanged: push('overlay:state-changed')<Overlay.OverlayState>(),
  overlayReport: push('overlay:report')<Overlay.OverlayJoinReport>(),
  overlayTrace: push('overlay:trace')<Overlay.OverlayTrace>(),
  overlayQualityAnchor: request('overlay:quality-anchor')<(key: string, ip: string | null) => void>(),
  windowMinimize: send('window:minimize')<() => void>(),
  windowToggleMaximize: send('window:toggle-maximize')<() => void>(),
  windowIsMaximized: request('window:is-maximized')<() => boolean>(),
  windowMaximizedChanged: push('window:maximized-changed')<boolean>(),
  windowClose: send('window:close')<() => void>(),
  windowSetTitleBarHeight: send('window:set-titlebar-height')<(height: number) => void>(),
  windowVisibility: push('window:visibility')<boolean>(),
  trayState: send('tray:state')<(state: App.TrayState) => void>(),
  trayCommand: push('tray:command')<App.TrayCommand>(),
  deeplinkTake: request('deeplink:take')<() => App.DeepLink | null>(),
  deeplinkOpen: push('deeplink:open')<App.DeepLink>(),
  updateState: request('update:state')<() => UpdateState>(),
  updateDownload: request('update:download')<(channel?: 'internal') => UpdateState>(),
  updateInstall: send('update:install')<() => void>(),
  updateStateChanged: push('update:state-changed')<UpdateState>(),
} as const

/** The channels between the page of a notification card and the main process. */
export const NotificationCardChannels = {
  snapshot: request('notification-card:snapshot')<() => NotificationCardSnapshot>(),
  state: push('notification-card:state')<NotificationCardSnapshot>(),
  ready: send('notification-card:ready')<(height: number, reducedMotion: boolean) => void>(),
  resize: send('notification-card:resize')<(height: number) => void>(),
  open: send('notification-card:open')<() => void>(),
  dismiss: send('notification-card:dismiss')<() => void>(),
  hover: send('notification-card:hover')<(inside: boolean) => void>(),
} as const

/** Channels for a page that shows all notification cards at once. No window loads it, so they have no handlers. */
export const NotificationViewChannels = {
  snapshot: request('notification-view:snapshot')<() => NotificationCenterSnapshot>(),
  state: push('notification-view:state')<NotificationCenterSnapshot>(),
  pointer: push('notification-view:pointer')<{ x: number; y: number }>(),
  ready: send('notification-view:ready')<() => void>(),
  open: send('notification-view:open')<(id: string) => void>(),
  dismiss: send('notification-view:dismiss')<(id: string) => void>(),
  hover: send('notification-view:hover')<(id: string, inside: boolean) => void>(),
  interactive: send('notification-view:interactive')<(overCard: boolean) => void>(),
} as const

/** The channels between the page of the floating voice widget and the main process. */
export const VoiceWidgetChannels = {
  snapshot: request('voice-widget:snapshot')<() => Voice.VoiceWidgetState>(),
  state: push('voice-widget:state')<Voice.VoiceWidgetState>(),
} as const

type Channels =
  | (typeof IpcChannels)[keyof typeof IpcChannels]
  | (typeof NotificationCardChannels)[keyof typeof NotificationCardChannels]
  | (typeof VoiceWidgetChannels)[keyof typeof VoiceWidgetChannels]

type TypesOf<Kind> = {
  [
    C in Channels as C extends { [signature]?: [Kind, infer Name extends string, unknown] } ? Name : never
  ]: C extends {
    [signature]?: [Kind, string, infer Type]
  }
    ? Type
    : never
}

/** The channels' types by name, for handlers and pushes. */
export type RequestTypes = TypesOf<'request'>
export type SendTypes = TypesOf<'send'>
export type PushTypes = TypesOf<'push'>
