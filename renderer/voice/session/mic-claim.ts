import type { Push } from '@vostrala/ws-protocol'

/** Only one device of an account may have its microphone open in a room. The server orders the devices' claims. */
export class MicClaim {
  /** This device's latest claim, "" for none. */
  claimId = ''
  /**
   * True until the server has answered the claim. Until then, each state repeats it with `takeover`. The server drops a
   * claim for a membership that has just ended, and without `takeover`, the repeated claim loses to an older one.
   */
  takeoverPending = false
  private revision = -1
  private owner = ''

  claim(): string {
    this.takeoverPending = true
    return (this.claimId = crypto.randomUUID())
  }

  owns(id: string): boolean {
    return id !== '' && id === this.claimId
  }

  /** Applies the server's decision. Returns true if another device has taken the microphone from this one. */
  apply({ revision, claim_id, request_id }: Omit<Push<'push.voice.microphone'>, 'type'>): boolean {
    if (typeof revision !== 'number' || !Number.isSafeInteger(revision) || revision < 0) return false
    if (typeof claim_id !== 'string') return false
    if (revision > this.revision) {
      this.revision = revision
      this.owner = claim_id
    }
    if (request_id === this.claimId) this.takeoverPending = false
    if (!this.claimId || this.takeoverPending || this.owner === this.claimId) return false
    this.claimId = ''
    return true
  }

  reset() {
    this.claimId = this.owner = ''
    this.takeoverPending = false
    this.revision = -1
  }
}
