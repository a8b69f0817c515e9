import type { BrowserWindow } from './browser-window'

/** Every living window by its id, oldest first. */
export const windows = new Map<number, BrowserWindow>()
