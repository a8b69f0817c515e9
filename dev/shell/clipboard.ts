import type { Clipboard, ClipboardItem as ElectronItem } from 'electron'
import { complete } from './missing'

type Data = string | Blob

/** One entry of the clipboard: the same content in one or more types. */
export class ClipboardItem implements Pick<ElectronItem, 'types'> {
  readonly types: string[]

  constructor(private readonly items: Record<string, Data | Promise<Data>>) {
    this.types = Object.keys(items)
  }

  async getType(type: string): Promise<Blob> {
    const data = await this.items[type]
    if (data === undefined) throw new Error(`The type ${type} was not found`)
    return typeof data === 'string' ? new Blob([data], { type }) : data
  }
}

let content: ClipboardItem[] = []

/** A clipboard for this process only, so that the developer's own clipboard isn't changed. */
export const clipboard = complete('clipboard', {
  async readText() {
    const item = content.find(({ types }) => types.includes('text/plain'))
    return item ? (await item.getType('text/plain')).text() : ''
  },
  async writeText(text: string) {
    content = text === '' ? [] : [new ClipboardItem({ 'text/plain': text })]
  },
  async write(items: ClipboardItem[]) {
    content = items
  },
  async read() {
    return content as unknown as ElectronItem[]
  },
  has: async (type: string) => content.some(({ types }) => types.includes(type)),
  clear() {
    content = []
  },
} satisfies Pick<Clipboard, 'readText' | 'read' | 'has' | 'clear'> & Record<'writeText' | 'write', unknown>)
