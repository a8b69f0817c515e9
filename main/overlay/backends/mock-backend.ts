/*
 * Plays a core in memory: start() makes up an address, and sample() reports it with growing
 * traffic and no peers. The address is the only sign of a running core, so stop() just clears it.
 */
import type { LadderRung } from '@vostrala/api/records/net'
import type { OverlayFinding } from '../../../bridge'
import type { CoreSample, OverlayBackend } from './backend'

const BYTES_PER_SAMPLE = 4096

/** Builds no network at all. It is for work on the client where no helper runs. */
export class MockBackend implements OverlayBackend {
  readonly id = 'mock'
  private virtualIp: string | null = null
  private bytes = 0
  private lines: string[] = []

  probe(): OverlayFinding[] {
    const message = '正在使用假的组网后端，游戏不会真的联通'
    return [{ code: 'mock_backend', severity: 'warn', message, fixable: false }]
  }

  async start(config: Record<string, unknown>, rung: LadderRung) {
    if (!config.token) throw new Error('租约里缺少组网凭据')
    const segment = typeof config.segment === 'string' ? config.segment : '10.99.0'
    // The last part is between 1 and 200.
    this.virtualIp = `${segment}.${1 + Math.floor(Math.random() * 200)}`
    this.bytes = 0
    this.lines = [`mock backend started on rung ${rung.name}`]
  }

  async stop() {
    // The log lines stay, so tail() still works after a stop.
    this.virtualIp = null
  }

  alive() {
    return this.virtualIp !== null
  }

  tail() {
    return this.lines
  }

  async sample(): Promise<CoreSample | null> {
    if (!this.virtualIp) return null
    // The second sample after a start reports 8,192 bytes in each direction.
    this.bytes += BYTES_PER_SAMPLE
    return { virtualIp: this.virtualIp, peers: [], rxBytes: this.bytes, txBytes: this.bytes }
  }
}
