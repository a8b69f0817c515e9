import type { BrowserWindow } from './browser-window'

/** All windows that still exist, by their id, oldest first. */
export const windows = new Map<number, BrowserWindow>()
