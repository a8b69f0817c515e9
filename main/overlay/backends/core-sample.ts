/*
 * Converts the text cells of the core's peer table into numbers and peer records. The function
 * readCoreSample() sets the row of this machine apart, takes the address from it, and builds peers
 * and traffic totals from the other rows. Cells that can't be read become null, or 0 for byte
 * counts, so one odd cell doesn't spoil the sample.
 */
import type { CorePeerRow, CoreStatus } from '../../helper/core-status'
import type { CoreSample } from './backend'

// The core counts in decimal units, even where it prints an "i" as in "KiB".
const factors: Record<string, number> = { '': 1, K: 1e3, M: 1e6, G: 1e9, T: 1e12 }

/**
 * For '5 kB', the digits 5 and the factor 1,000 give 5,000. Text that doesn't match, such as '-',
 * leads to NaN and so to 0.
 */
function bytesOf(text: string): number {
  const [, digits, unit = ''] = /^([\d.]+)\s*([KMGT]?)i?B$/i.exec(text.trim()) ?? []
  const bytes = Number(digits) * (factors[unit.toUpperCase()] ?? 0)
  return Number.isFinite(bytes) ? Math.round(bytes) : 0
}

const numberOf = (text: string): number | null => {
  // Number('') would be 0, so a blank cell has to be caught first.
  const value = text.trim() === '' ? NaN : Number(text)
  return Number.isFinite(value) ? value : null
}

function lossPercent(text: string): number | null {
  const loss = numberOf(text)
  // Values up to 1 count as fractions: '0.05' gives 5, '1' gives 100, and '5' stays 5. The result
  // has one decimal.
  return loss === null ? null : Math.round((loss <= 1 ? loss * 100 : loss) * 10) / 10
}

function readPeer(row: CorePeerRow): CoreSample['peers'][number] {
  const latency = numberOf(row.lat_ms)
  return {
    peerRef: row.id,
    virtualIp: row.ipv4 || undefined,
    nickname: row.hostname || row.ipv4 || '未知设备',
    latencyMs: latency === null ? null : Math.round(latency),
    lossPct: lossPercent(row.loss_rate),
    link: row.cost === 'p2p' ? 'p2p' : 'relay',
    natType: row.nat_type || null,
    entry: !row.ipv4 && row.hostname.startsWith('PublicServer_'),
  }
}

/**
 * A relay counts only with a number in brackets, as in 'relay(2)'.
 */
const isReached = ({ cost }: CorePeerRow) => cost === 'p2p' || /^relay\s*\(\d+\)$/.test(cost)
const sum = (texts: string[]) => texts.reduce((total, text) => total + bytesOf(text), 0)

/** Turns the core's peer table into a sample. One row is this machine, the others are its peers. */
export function readCoreSample(
  status: CoreStatus,
  rows: CorePeerRow[],
  isLocalAddress: (ip: string) => boolean,
) {
  const local = rows.find((row) => row.cost === 'Local')
  // Compares row objects, so without a local row all rows count as peers.
  const others = rows.filter((row) => row !== local)
  const virtualIp = local?.ipv4 || null
  return {
    virtualIp,
    virtualIpReady: virtualIp !== null && isLocalAddress(virtualIp),
    transportConnected: others.some(isReached),
    coreAttemptId: status.attemptId,
    localPeerRef: local?.id || undefined,
    broadcastRelay: status.broadcastRelay,
    peers: others.map(readPeer),
    rxBytes: sum(others.map((row) => row.rx_bytes)),
    txBytes: sum(others.map((row) => row.tx_bytes)),
  } satisfies CoreSample
}
