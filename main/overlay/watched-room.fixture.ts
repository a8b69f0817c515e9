import { afterEach, beforeEach, expect, vi } from 'vitest'
import type { OverlayFinding, OverlayJoinReport, OverlayTarget } from '../../bridge'
import type { OverlayHost } from '../helper'
import { OverlayController } from './controller'
import { roomTarget, ScriptedBackend, willingHost } from './scripted-network.fixture'

/** Called once in a test file. Time only passes in `seconds`, and expected failures don't appear in the output. */
export function useFakeTime() {
  beforeEach(() => {
    vi.useFakeTimers({ now: new Date('2026-05-01T12:00:00Z') })
    vi.spyOn(console, 'warn').mockImplementation(() => {})
    vi.spyOn(console, 'error').mockImplementation(() => {})
  })
  afterEach(() => {
    vi.restoreAllMocks()
    vi.useRealTimers()
  })
}

export const seconds = (count: number) => vi.advanceTimersByTimeAsync(count * 1000)

/** Creates a controller with a scripted core, and records all that it reports. */
export function network(changes: Partial<OverlayHost> = {}) {
  const core = new ScriptedBackend()
  const host = { ...willingHost(), ...changes }
  const overlay = new OverlayController([core], host)
  const reports: OverlayJoinReport[] = []
  const traces: string[] = []
  const phases: string[] = []
  overlay.on('report', (report) => reports.push(report))
  overlay.on('trace', ({ kind }) => traces.push(kind.slice('net.'.length)))
  overlay.on('state', ({ phase }) => {
    if (phases.at(-1) !== phase) phases.push(phase)
  })
  return { core, host, overlay, reports, traces, phases }
}

export async function online(target: OverlayTarget = roomTarget(), changes: Partial<OverlayHost> = {}) {
  const room = network(changes)
  room.overlay.want(target)
  await seconds(2)
  expect(room.overlay.current().phase).toBe('online')
  return room
}

export const refusing = (message: string) => () => Promise.reject(new Error(message))

export const finding = (code: string, message = code): OverlayFinding => ({
  code,
  severity: 'error',
  message,
  fixable: false,
})
