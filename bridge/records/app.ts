import type { OverlayInfo } from './overlay'

export interface AppInfo {
  version: string
  shellVersion: string
  engineVersion: string
  scriptRuntimeVersion: string
  platform: string
  arch: string
  updateChannel: string
  variant: 'offline'
  overlayBackends: string[]
  overlayInfo: OverlayInfo
  deviceId: string
  /** Empty when the machine has no usable id. */
  deviceHash: string
  matchCaptureAudio: boolean
}

export interface OnlineSession {
  id: string
  token: string
}

export type LifecycleKind = 'launch' | 'exit'

export type DeepLink =
  | { kind: 'open' }
  | { kind: 'realname' }
  | { kind: 'payment'; orderNo: string }
  | { kind: 'room'; roomCode: string }
  | { kind: 'event'; slug: string }

export type JoinCode =
  | { kind: 'room'; roomCode: string; password: string }
  | { kind: 'gathering'; clubId: number; gatheringId: number }

export interface CloudPanelRequest {
  hostId: number
  url: string
  title: string
}

export type PopupMenuItem = { type: 'separator' } | { id: string; label: string; enabled?: boolean }

/** What the social layer should open. The page ignores fields that it doesn't know. */
export interface SocialNavigation {
  view?: string
  conversationId?: number
  conversationKind?: string
  roomId?: number
  focusComposer?: boolean
  accountEpoch?: number
}

export interface ShellState {
  signedIn: boolean
}

export interface TrayState {
  room: { id: string; name: string } | null
  micOn: boolean
  unread: number
}

export type TrayCommand = 'toggle-mic' | 'open-room'

export interface MatchCaptureSource {
  id: string
  name: string
  /** A PNG picture as data URL. */
  thumbnail: string
}

/** A PNG picture as data URL. */
export interface ImageToCopy {
  dataUrl: string
}

export interface ImageToSave extends ImageToCopy {
  suggestedName?: string
}
