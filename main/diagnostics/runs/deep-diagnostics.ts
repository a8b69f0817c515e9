import type {
  DeepDiagnosticsOptions,
  DeepDiagnosticsReport,
  OnlineSession,
  OverlayState,
} from '../../../bridge'
import type { HelperManager } from '../../helper'
import { refuse } from '../../ipc/registry'
import type { RoomRecord } from '../context'

/** A run belongs to the page that started it; `owner` is that page's id. */
export interface DeepDiagnosticsRunner {
  busy(): boolean
  start(owner: number, options: DeepDiagnosticsOptions): DeepDiagnosticsReport
  read(owner: number, id: string): DeepDiagnosticsReport
  cancel(owner: number, id?: string): void
  snapshot(): RoomRecord[]
}

interface Deps {
  origin: string
  session: () => OnlineSession | null
  room: () => OverlayState
  helper: HelperManager['deepDiagnostics']
  secrets: () => string[]
}

export function createDeepDiagnosticsRunner(_deps: Deps): DeepDiagnosticsRunner {
  return {
    busy: () => false,
    start: () => refuse('这个版本还没有这项诊断功能'),
    read: () => refuse('诊断任务不存在'),
    cancel: () => {},
    snapshot: () => [],
  }
}
