import { readFileSync } from 'node:fs'
import type { NativeImage as ElectronImage, Size } from 'electron'
import { complete } from './missing'
import { decodePng, encodePng, type Bitmap } from './png'

type Supported = Pick<
  ElectronImage,
  'isEmpty' | 'getSize' | 'toPNG' | 'toDataURL' | 'toBitmap' | 'setTemplateImage' | 'isTemplateImage'
>

/** Swaps red and blue, because picture files and the shell's bitmaps have them in opposite order. */
function swapped(pixels: Buffer) {
  const other = Buffer.from(pixels)
  for (let at = 0; at < other.length; at += 4) [other[at], other[at + 2]] = [other[at + 2]!, other[at]!]
  return other
}

/** A picture. It is empty if its bytes can't be read. */
export class NativeImage implements Supported {
  private isTemplate = false

  private constructor(private readonly bitmap: Bitmap | null) {}

  static createEmpty = () => new NativeImage(null)
  static createFromBuffer = (buffer: Buffer) => new NativeImage(decodePng(buffer))
  static createFromDataURL = (url: string) =>
    NativeImage.createFromBuffer(Buffer.from(url.slice(url.indexOf(',') + 1), 'base64'))
  static createFromBitmap = (buffer: Buffer, { width, height }: Size) =>
    new NativeImage({ width, height, pixels: swapped(buffer) })

  static createFromPath(file: string) {
    try {
      const bytes = readFileSync(file)
      // An icon file contains its largest picture as a PNG. The others aren't needed here.
      return NativeImage.createFromBuffer(bytes.subarray(Math.max(0, bytes.indexOf('\x89PNG', 0, 'latin1'))))
    } catch {
      return NativeImage.createEmpty()
    }
  }

  isEmpty = () => this.bitmap === null
  getSize = () => ({ width: this.bitmap?.width ?? 0, height: this.bitmap?.height ?? 0 })
  toPNG = () => (this.bitmap ? encodePng(this.bitmap) : Buffer.alloc(0))
  toDataURL = () => `data:image/png;base64,${this.toPNG().toString('base64')}`
  toBitmap = () => (this.bitmap ? swapped(this.bitmap.pixels) : Buffer.alloc(0))
  isTemplateImage = () => this.isTemplate
  setTemplateImage(option: boolean) {
    this.isTemplate = option
  }

  /** Takes the nearest pixel instead of an average, which is good enough for an icon. */
  resize(wanted: { width?: number; height?: number }) {
    if (!this.bitmap) return this
    const { width, height, pixels } = this.bitmap
    const scale = wanted.width ? wanted.width / width : (wanted.height ?? height) / height
    const size = {
      width: Math.max(1, Math.round(wanted.width ?? width * scale)),
      height: Math.max(1, Math.round(wanted.height ?? height * scale)),
    }
    const small = Buffer.alloc(size.width * size.height * 4)
    for (let y = 0; y < size.height; y++) {
      for (let x = 0; x < size.width; x++) {
        const from =
          (Math.floor((y * height) / size.height) * width + Math.floor((x * width) / size.width)) * 4
        pixels.copy(small, (y * size.width + x) * 4, from, from + 4)
      }
    }
    return new NativeImage({ ...size, pixels: small })
  }
}

export const nativeImage = complete('nativeImage', {
  createEmpty: NativeImage.createEmpty,
  createFromBuffer: NativeImage.createFromBuffer,
  createFromDataURL: NativeImage.createFromDataURL,
  createFromBitmap: NativeImage.createFromBitmap,
  createFromPath: NativeImage.createFromPath,
} satisfies Partial<Record<keyof typeof Electron.NativeImage, unknown>>)
