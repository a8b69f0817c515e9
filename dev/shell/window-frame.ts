import { EventEmitter } from 'node:events'
import type { BaseWindow, BaseWindowConstructorOptions, Point, Rectangle } from 'electron'
import { prevented } from './events'
import { screen } from './screen'

type Supported = Pick<
  BaseWindow,
  | 'getBounds'
  | 'setBounds'
  | 'getNormalBounds'
  | 'getContentBounds'
  | 'getSize'
  | 'setSize'
  | 'getPosition'
  | 'setPosition'
  | 'center'
  | 'getMinimumSize'
  | 'setMinimumSize'
  | 'isMaximized'
  | 'maximize'
  | 'unmaximize'
  | 'isMinimized'
  | 'minimize'
  | 'restore'
  | 'isFullScreen'
  | 'setFullScreen'
  | 'isNormal'
>

/** The place and state of a window. Changes are visible immediately, and their events follow right after the call. */
export abstract class WindowFrame extends EventEmitter implements Supported {
  private normal: Rectangle
  private minimum: [number, number]
  protected alive = true
  private state = { maximized: false, minimized: false, fullScreen: false }

  constructor(options: BaseWindowConstructorOptions) {
    super()
    const { width = 800, height = 600, minWidth = 0, minHeight = 0, x, y, fullscreen = false } = options
    this.minimum = [minWidth, minHeight]
    this.normal = this.fit({
      ...this.centred(width, height),
      ...(x !== undefined && y !== undefined && { x, y }),
      width,
      height,
    })
    this.state.fullScreen = fullscreen
  }

  /** Called after each change, so that the browser's own window can follow. */
  protected abstract placeChanged(): void

  /** Emits the events after the current call, so that listeners which are added right after it get them too. */
  protected tell(...names: string[]) {
    queueMicrotask(() => {
      for (const name of names) if (this.alive) this.emit(name)
    })
  }

  private fit({ x, y, width, height }: Rectangle): Rectangle {
    const [minWidth, minHeight] = this.minimum
    return { x, y, width: Math.max(width, minWidth), height: Math.max(height, minHeight) }
  }

  private centred(width: number, height: number): Rectangle {
    const area = screen.getPrimaryDisplay().workArea
    const middle = (from: number, room: number, size: number) => Math.round(from + (room - size) / 2)
    return { x: middle(area.x, area.width, width), y: middle(area.y, area.height, height), width, height }
  }

  private change(apply: () => void, ...names: string[]) {
    const before = this.getBounds()
    apply()
    const after = this.getBounds()
    const resized = before.width !== after.width || before.height !== after.height
    const moved = before.x !== after.x || before.y !== after.y
    this.placeChanged()
    this.tell(...names, ...(resized ? ['resize'] : []), ...(moved ? ['move'] : []))
  }

  getBounds(): Rectangle {
    const display = screen.getDisplayMatching(this.normal)
    return {
      ...(this.state.fullScreen ? display.bounds : this.state.maximized ? display.workArea : this.normal),
    }
  }
  getNormalBounds() {
    return { ...this.normal }
  }
  getContentBounds() {
    return this.getBounds()
  }
  setBounds(bounds: Partial<Rectangle>) {
    this.change(() => {
      const full = { ...this.getBounds(), ...bounds }
      for (const value of Object.values(full))
        if (!Number.isInteger(value))
          throw new TypeError('Error processing argument at index 0, conversion failure')
      this.state.maximized = false
      this.normal = this.fit(full)
    })
  }
  getSize() {
    const { width, height } = this.getBounds()
    return [width, height]
  }
  setSize(width: number, height: number) {
    this.setBounds({ width, height })
  }
  getPosition() {
    const { x, y } = this.getBounds()
    return [x, y]
  }
  setPosition(x: number, y: number) {
    this.setBounds({ x, y })
  }
  center() {
    const { width, height } = this.getBounds()
    this.setBounds(this.centred(width, height))
  }
  getMinimumSize() {
    return [...this.minimum]
  }
  setMinimumSize(width: number, height: number) {
    this.minimum = [width, height]
  }

  isMaximized() {
    return this.state.maximized && !this.state.fullScreen
  }
  maximize() {
    if (!this.state.maximized) this.change(() => (this.state.maximized = true), 'maximize')
  }
  unmaximize() {
    if (this.state.maximized) this.change(() => (this.state.maximized = false), 'unmaximize')
  }
  isMinimized() {
    return this.state.minimized
  }
  minimize() {
    if (this.state.minimized) return
    this.state.minimized = true
    this.placeChanged()
    this.tell('minimize')
  }
  restore() {
    if (!this.state.minimized) return
    this.state.minimized = false
    this.placeChanged()
    this.tell('restore')
  }
  isFullScreen() {
    return this.state.fullScreen
  }
  setFullScreen(flag: boolean) {
    if (flag === this.state.fullScreen) return
    this.change(() => (this.state.fullScreen = flag), flag ? 'enter-full-screen' : 'leave-full-screen')
  }
  isNormal() {
    return !this.state.maximized && !this.state.minimized && !this.state.fullScreen
  }

  /** The user drags the window, which the application may refuse. */
  drag({ x, y }: Point) {
    if (prevented(this, 'will-move', { ...this.getBounds(), x, y })) return
    this.setPosition(x, y)
    this.tell('moved')
  }
}
