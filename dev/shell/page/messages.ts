import type { MediaAccessPermissionRequest } from 'electron'

/** What the stand-in's own scripts in a page ask the main process. The client's channels aren't used for this. */
export interface Questions {
  /** Whether the page may do this. For the microphone and the camera, `media` says which of them it wants. */
  permission(name: string, media?: MediaAccessPermissionRequest['mediaTypes']): boolean
  /** Whether the page already has this permission. The user isn't asked. */
  permissionState(name: string): boolean
  /** Whether the page may capture the screen, and also the sound. Null if it may not. */
  displayMedia(wanted: { video: boolean; audio: boolean }): { audio: boolean } | null
}

export interface KeyPress {
  type: 'keyDown' | 'keyUp'
  key: string
  code: string
  isAutoRepeat: boolean
  isComposing: boolean
  shift: boolean
  control: boolean
  alt: boolean
  meta: boolean
  location: number
  modifiers: string[]
}

export type FromPage =
  | { type: 'invoke'; id: number; channel: string; args: unknown[] }
  | { type: 'send'; channel: string; args: unknown[] }
  | { type: 'ask'; id: number; question: keyof Questions; args: unknown[] }
  | { type: 'context-menu'; params: Record<string, unknown> }
  | { type: 'key'; press: KeyPress }
  | { type: 'shortcut'; press: KeyPress }
  | { type: 'title'; title: string }
  | { type: 'preload-error'; text: string }

export type ToPage =
  | { type: 'reply'; id: number; result?: unknown; error?: string }
  | { type: 'message'; channel: string; args: unknown[] }

/** The world in which bridge scripts run, and the function there that sends a message to the main process. */
export const bridgeWorld = 'vostrala-bridge'
export const sendName = 'vostralaShellSend'
/** At this path, a page asks whether the main process keeps a key. Policies allow it, as it has the page's origin. */
export const keyQuestionPath = '/.vostrala-shell-key'
