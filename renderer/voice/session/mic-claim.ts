import type { Push } from '@vostrala/ws-protocol'

/** Of one account's devices in a room only one may have its microphone open; the server orders their claims. */
export class MicClaim {
  /** This device's latest claim, "" for none. */
  claimId = ''
  /**
   * The server has not answered the claim yet. Until then each state goes out with `takeover`: the server drops one
   * that was made for a membership that has just ended, and a claim repeated without it would lose to an older one.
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

  /** Takes the server's word; true when this device has lost the microphone by it. */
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
