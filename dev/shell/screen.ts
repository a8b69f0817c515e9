import { EventEmitter } from 'node:events'
import type { Display, Point, Rectangle, Screen } from 'electron'
import { createEvent } from './events'
import { complete } from './missing'
import { record } from './record'

type Supported = Pick<
  Screen,
  | 'getAllDisplays'
  | 'getPrimaryDisplay'
  | 'getDisplayMatching'
  | 'getDisplayNearestPoint'
  | 'getCursorScreenPoint'
>

export function createDisplay(id: number, bounds: Rectangle, workArea = bounds): Display {
  const size = { width: bounds.width, height: bounds.height }
  return {
    id,
    bounds,
    workArea,
    size,
    workAreaSize: { width: workArea.width, height: workArea.height },
    label: `Display ${id}`,
    scaleFactor: 1,
    rotation: 0,
    internal: false,
    detected: true,
    monochrome: false,
    colorDepth: 24,
    colorSpace: '',
    depthPerComponent: 8,
    displayFrequency: 60,
    maximumCursorSize: { width: 64, height: 64 },
    nativeOrigin: { x: bounds.x, y: bounds.y },
    accelerometerSupport: 'unavailable',
    touchSupport: 'unavailable',
  }
}

function overlap(a: Rectangle, b: Rectangle) {
  const width = Math.min(a.x + a.width, b.x + b.width) - Math.max(a.x, b.x)
  const height = Math.min(a.y + a.height, b.y + b.height) - Math.max(a.y, b.y)
  return Math.max(0, width) * Math.max(0, height)
}

function distance({ bounds }: Display, { x, y }: Point) {
  const beyond = (at: number, from: number, length: number) =>
    Math.max(from - at, 0, at - (from + length - 1))
  return Math.hypot(beyond(x, bounds.x, bounds.width), beyond(y, bounds.y, bounds.height))
}

class ScreenStandIn extends EventEmitter implements Supported {
  private displays = [createDisplay(1, { x: 0, y: 0, width: 1920, height: 1080 })]

  getAllDisplays() {
    return [...this.displays]
  }
  getPrimaryDisplay() {
    return this.displays[0]!
  }
  getDisplayMatching(area: Rectangle) {
    const best = this.displays.toSorted((a, b) => overlap(b.bounds, area) - overlap(a.bounds, area))[0]!
    return overlap(best.bounds, area) > 0 ? best : this.getDisplayNearestPoint(area)
  }
  getDisplayNearestPoint(point: Point) {
    return this.displays.toSorted((a, b) => distance(a, point) - distance(b, point))[0]!
  }
  getCursorScreenPoint() {
    return { ...record.cursor }
  }

  /** Replaces the displays, as if the user had plugged monitors in or out, or had moved them. */
  change(displays: Display[]) {
    const before = this.displays
    this.displays = displays
    const find = (list: Display[], { id }: Display) => list.find((display) => display.id === id)
    for (const display of before)
      if (!find(displays, display)) this.emit('display-removed', createEvent({}), display)
    for (const display of displays) {
      const old = find(before, display)
      if (!old) this.emit('display-added', createEvent({}), display)
      else if (JSON.stringify(old) !== JSON.stringify(display))
        this.emit('display-metrics-changed', createEvent({}), display, ['bounds', 'workArea'])
    }
  }
}

export const screen = complete('screen', new ScreenStandIn())
