import type { LadderRung } from '@vostrala/api/records/net'
import type { OverlayTarget } from '../../bridge'
import type { OverlayHost } from '../helper'
import type { Clock } from '../system/clock'
import type { CoreSample, OverlayBackend } from './backends/backend'

/** A clock for tests. Its time only passes in `pass`, and it never runs a step by itself. */
export class ManualClock implements Clock {
  private time = 1_000_000
  private readonly alarms = new Set<{ at: number; run: () => void }>()

  wall = () => this.time
  now = () => this.time
  every = () => () => {}

  after(ms: number, run: () => void) {
    const alarm = { at: this.time + ms, run }
    this.alarms.add(alarm)
    return () => void this.alarms.delete(alarm)
  }

  pause = (ms: number) => new Promise<void>((resolve) => void this.after(ms, resolve))

  pass(ms: number) {
    this.time += ms
    for (const alarm of this.alarms) if (alarm.at <= this.time && this.alarms.delete(alarm)) alarm.run()
  }
}

/** A net core for tests and measurements: it does what its fields say. */
export class ScriptedBackend implements OverlayBackend {
  readonly id = 'zivevu'
  running = false
  /** The status can be read. */
  readable = true
  lines: string[] = []
  starts: { rung: string; randomizePort: boolean; args: string[] }[] = []
  stops = 0
  swaps: { add: string[]; remove: string[] }[] = []
  peers: CoreSample['peers'] = [teammate]

  /** Tests replace these functions: whether a rung connects, what happens at a start and a stop, what a probe finds. */
  reaches = (_rung: LadderRung) => true
  onStart = async () => {}
  onStop = async () => {}
  probe: OverlayBackend['probe'] = () => []
  connectivityFallback: OverlayBackend['connectivityFallback']

  private rung: LadderRung | null = null
  private bytes = 0

  async start(
    _config: object,
    rung: LadderRung,
    randomizePort: boolean,
    _latencyFirst: boolean,
    args: string[],
  ) {
    this.starts.push({ rung: rung.name, randomizePort, args })
    await this.onStart()
    this.rung = rung
    this.running = true
  }

  async stop() {
    this.stops += 1
    await this.onStop()
    this.running = false
  }

  async updateConnectors(add: string[], remove: string[]) {
    this.swaps.push({ add, remove })
    return true
  }

  exit(...lines: string[]) {
    this.running = false
    this.lines = lines
  }

  alive = () => (this.readable ? this.running : null)
  tail = () => this.lines

  async sample(): Promise<CoreSample | null> {
    if (!this.running || !this.readable || !this.rung) return null
    this.bytes += 20_000
    return {
      virtualIp: '10.20.0.1',
      transportConnected: this.reaches(this.rung),
      coreAttemptId: 'core-1',
      localPeerRef: '1',
      peers: this.peers,
      rxBytes: this.bytes,
      txBytes: this.bytes,
    }
  }
}

export const teammate: CoreSample['peers'][number] = {
  peerRef: '7',
  virtualIp: '10.20.0.7',
  nickname: '小七',
  latencyMs: 20,
  lossPct: 0,
  link: 'p2p',
  natType: null,
  entry: false,
}

/** A machine on which everything works. */
export const willingHost = (): OverlayHost => ({
  satisfy: async () => [],
  cleanup: async () => {},
  diagnose: async () => [],
  initialize: async () => {},
  settleNicMetric: async () => {},
  enableBroadcast: async () => [],
  coreJobError: () => '',
})

export const UDP_RELAY = 'udp://r1.example:11010'
export const TCP_RELAY = 'tcp://r1.example:11010'

type Lease = OverlayTarget['lease']

export function roomTarget(
  { transport, ...lease }: Partial<Lease> = {},
  choices: Partial<OverlayTarget> = {},
): OverlayTarget {
  return {
    roomId: '42',
    lease: {
      provider: 'zivevu',
      epoch: 1,
      config: { network_name: 'room-42' },
      transport: {
        ladder: [
          { name: 'udp', peers: [UDP_RELAY], proto: 'udp' },
          { name: 'tcp-relay', peers: [TCP_RELAY], proto: 'tcp', relay: 'force' },
        ],
        ...transport,
      },
      requirements: {},
      expires_at: '2030-01-01T00:00:00Z',
      ...lease,
    },
    ...choices,
  }
}
