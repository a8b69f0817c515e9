import type { OverlayFinding } from '../../bridge/records/overlay'
import { isRecord, isText } from '../ipc/read'

const SEVERITIES = ['error', 'warn', 'info']

const isFinding = (value: unknown): value is OverlayFinding =>
  isRecord(value) &&
  isText(value.code) &&
  isText(value.message) &&
  SEVERITIES.includes(value.severity as string)

/** Reads the helper's list of findings. The helper sends no list if it has found nothing. */
export const readFindings = (reply: unknown): OverlayFinding[] =>
  Array.isArray(reply)
    ? reply.filter(isFinding).map((found) => ({ ...found, fixable: found.fixable === true }))
    : []
