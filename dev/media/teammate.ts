/*
 * Seats a member whose sound is made by the server itself. The hum is encoded once, at the first
 * seating, and all teammates share it as a loop. `speak` publishes the track when first needed and
 * starts a timer, which passes the due packets to `forward`, as happens with a client's packets.
 * Frame numbers come from the time since seating, so they go on counting through silence.
 */
import { TrackInfo, TrackSource, TrackType } from '@livekit/protocol'
import OpusScript from 'opusscript'
import { RtpHeader, RtpPacket } from 'werift'
import type { Channel } from './channel'
import { createPublication, forward, newSid, type Member } from './member'
import type { Grant } from './token'

const RATE = 48_000
const FRAME_MS = 20
const FRAME = (RATE * FRAME_MS) / 1_000
const LOOP_FRAMES = 100

/** Two seconds of somebody humming softly, in syllables. */
function encodeHum(): Buffer[] {
  const encoder = new OpusScript(RATE, 1, OpusScript.Application.VOIP)
  let phase = 0
  const packets = Array.from({ length: LOOP_FRAMES }, (_, frame) => {
    const samples = Int16Array.from({ length: FRAME }, (_sample, index) => {
      const seconds = (frame * FRAME + index) / RATE
      // The phase is summed step by step because the pitch moves, between 165 and 215 Hz. Over the
      // loop's 2 seconds it averages 190 Hz, which makes 380 whole cycles, so the end joins the
      // start without a click.
      phase += (2 * Math.PI * (190 + 25 * Math.sin(Math.PI * seconds))) / RATE
      const syllable = 0.6 + 0.4 * Math.sin(6 * Math.PI * seconds)
      return 1_800 * syllable * (Math.sin(phase) + 0.4 * Math.sin(2 * phase) + 0.2 * Math.sin(3 * phase))
    })
    return encoder.encode(Buffer.from(samples.buffer), FRAME)
  })
  encoder.delete()
  return packets
}

let hum: Buffer[] | undefined

export interface Teammate extends Member {
  speak(on: boolean): void
}

/** A member without a client: hears nothing, and hums while told to speak. */
export function seatTeammate(grant: Grant, channel: Channel): Teammate {
  const packets = (hum ??= encodeHum())
  const microphone = { type: TrackType.AUDIO, source: TrackSource.MICROPHONE, mimeType: 'audio/opus' }
  const publication = createPublication(new TrackInfo({ sid: newSid('TR'), ...microphone }))
  const born = performance.now()
  const currentFrame = () => Math.floor((performance.now() - born) / FRAME_MS)
  let frame = 0
  let sequenceNumber = 0
  let timer: NodeJS.Timeout | undefined

  // Timers come late, so each sends all the frames that are due.
  function sendDue() {
    // With `frame` at 10 and the clock at 13, this sends frames 10, 11 and 12.
    for (; frame < currentFrame(); frame++) {
      sequenceNumber = (sequenceNumber + 1) & 0xffff
      const header = new RtpHeader({ sequenceNumber, timestamp: (frame * FRAME) >>> 0 })
      forward(publication, new RtpPacket(header, packets[frame % LOOP_FRAMES]!), true)
    }
  }

  const teammate: Teammate = {
    ...grant,
    sid: newSid('PA'),
    publications: new Set(),
    version: 0,
    tell(signal) {
      // A client falls silent when the server closes its microphone, and so does a teammate.
      if (signal.case === 'mute') clearInterval(timer)
    },
    hear: () => () => {},
    end() {
      clearInterval(timer)
      channel.leave(teammate)
    },
    speak(on) {
      // Cleared first, so that a repeated `speak(true)` doesn't leave two timers running.
      clearInterval(timer)
      if (!on || !teammate.canPublish) return
      const wasMuted = publication.info.muted
      publication.info.muted = false
      if (!teammate.publications.size) channel.publish(teammate, publication)
      else if (wasMuted) channel.announce(teammate)
      // Skips the frames of the silence, which would otherwise go out in one burst. The timestamp
      // then jumps over the gap while the sequence number grows by one, so receivers don't take
      // the silence for lost packets.
      frame = currentFrame()
      timer = setInterval(sendDue, FRAME_MS).unref()
    },
  }
  channel.join(teammate)
  return teammate
}
