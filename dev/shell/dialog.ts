import type { Dialog, MessageBoxOptions, OpenDialogOptions, SaveDialogOptions } from 'electron'
import { app } from './app'
import type { BrowserWindow } from './browser-window'
import { complete } from './missing'
import { record, type OpenDialog } from './record'
import { settings, tell } from './settings'

type Answer = Parameters<OpenDialog['answer']>[0]

/** Reads a dialog's arguments. The parent window is optional: without it, the options are the first argument. */
function split<T extends object>(first: unknown, second?: T): { parent: number | null; options: T } {
  return second
    ? { parent: (first as BrowserWindow | undefined)?.id ?? null, options: second }
    : { parent: null, options: first as T }
}

function ask(dialog: Partial<OpenDialog> & Pick<OpenDialog, 'kind' | 'parent'>): Promise<Answer> {
  const { kind, title = '', message = '' } = dialog
  tell(`Dialog cancelled, nobody can see it: ${title} ${message}`)
  if (!settings.isWatched) return Promise.resolve(null)
  return new Promise((resolve) => {
    const open: OpenDialog = {
      title,
      message,
      detail: '',
      buttons: [],
      path: '',
      ...dialog,
      kind,
      answer(answer) {
        record.dialogs.splice(record.dialogs.indexOf(open), 1)
        resolve(answer)
      },
    }
    record.dialogs.push(open)
  })
}

export const dialog = complete('dialog', {
  async showMessageBox(first: unknown, second?: MessageBoxOptions) {
    const { parent, options } = split(first, second)
    const {
      title = '',
      message,
      detail = '',
      buttons = ['OK'],
      cancelId = 0,
      checkboxChecked = false,
    } = options
    const answer = await ask({ kind: 'message', parent, title, message, detail, buttons })
    return { response: answer === null ? cancelId : buttons.indexOf(answer as string), checkboxChecked }
  },

  async showOpenDialog(first: unknown, second?: OpenDialogOptions) {
    const { parent, options } = split(first, second)
    const answer = await ask({
      kind: 'open',
      parent,
      title: options.title ?? '',
      path: options.defaultPath ?? app.getPath('downloads'),
    })
    return { canceled: answer === null, filePaths: answer === null ? [] : [answer].flat() }
  },

  async showSaveDialog(first: unknown, second?: SaveDialogOptions) {
    const { parent, options } = split(first, second)
    const answer = await ask({
      kind: 'save',
      parent,
      title: options.title ?? '',
      path: options.defaultPath ?? app.getPath('downloads'),
    })
    return { canceled: answer === null, filePath: answer === null ? '' : String(answer) }
  },

  showErrorBox(title: string, message: string) {
    console.error(`${title}\n${message}`)
    void ask({ kind: 'error', parent: null, title, message })
  },
} satisfies Pick<Dialog, 'showMessageBox' | 'showOpenDialog' | 'showSaveDialog' | 'showErrorBox'>)
