import type { MediaAccessPermissionRequest } from 'electron'

/** What the stand-in's own scripts in a page ask the main process, beside the client's channels. */
export interface Questions {
  /** May the page do this? Media and screen capture say what they want. */
  permission(name: string, media?: MediaAccessPermissionRequest['mediaTypes']): boolean
  /** The state that the page reads without asking the user. */
  permissionState(name: string): boolean
  /** Which of picture and sound the main process grants for a screen capture; null refuses. */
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

/** The world in which bridge scripts run, and the function there that reaches the main process. */
export const bridgeWorld = 'vostrala-bridge'
export const sendName = 'vostralaShellSend'
/** Keys with a modifier wait for the main process: it may keep them from the page. Same origin, so that policies let it through. */
export const keyQuestionPath = '/.vostrala-shell-key'
