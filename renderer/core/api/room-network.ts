/*
 * Fetches and reports what is known about a room's connection: its lease, its quality and its
 * trace events. Most calls only pass their arguments on. `reportRoomNet` first waits for the
 * client's version and platform, which later reports share, and then acts on the reply.
 */
import type {
  JoinNetReport,
  NetQualityReport,
  NetSampleReport,
  NetTraceEvent,
} from '@vostrala/api/records/net'
import { bridge } from '../bridge'
import { inTime } from '../request'
import { roomApi } from './families'
import { invalidateResources } from './mutation'

/**
 * Holds the promise and not its result, so that reports which start together wait for the same
 * request.
 */
let clientInfo: Promise<{ version: string; platform: string }> | undefined

/** Asks only once. Without an answer, the reports contain an empty version and platform. */
const getClientInfo = () =>
  (clientInfo ??= (async () => inTime(bridge().app.info()))()
    .then(({ version, platform }) => ({ version, platform }))
    .catch(() => ({ version: '', platform: '' })))

export const getRoomLease = (id: number, { forceRelay = false } = {}) =>
  roomApi.playerRoomRoomLease(id, forceRelay ? { force_relay: true } : {})

export const reportRoomNetQuality = (id: number, report: NetQualityReport) =>
  roomApi.playerRoomRoomNetQualityReport(id, report)
export const getRoomNetQuality = (id: number) => roomApi.playerRoomRoomNetQuality(id)
export const reportRoomNetEvents = (id: number, events: NetTraceEvent[]) =>
  roomApi.playerRoomRoomNetEvents(id, { events })

export async function reportRoomNet(id: number, report: JoinNetReport | NetSampleReport): Promise<void> {
  const { version, platform } = await getClientInfo()
  const reply = await roomApi.playerRoomRoomNetReport(id, {
    ...report,
    backend_version: version,
    platform,
  })
  // Growth figures change only if this report has settled them, so other replies leave the cached
  // data alone. A reply that is empty or has no `growth` is accepted too.
  if (reply?.growth?.settled === true) {
    invalidateResources(['growth', 'medals', 'exp-ledger', 'player-card', 'leaderboard'])
  }
}
