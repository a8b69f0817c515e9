import { SessionDescription, type TrackInfo } from '@livekit/protocol'
import {
  MediaStream,
  MediaStreamTrack,
  RTCPeerConnection,
  RTP_EXTENSION_URI,
  useAudioLevelIndication,
  useOPUS,
  useVP8,
  type RTCRtpTransceiver,
  type RtpPacket,
} from 'werift'
import { createPublication, forward, type Member, type Publication, type Signal } from './member'

/** In dB below full scale. Softer sound doesn't count as speech. */
const SOFTEST_SPEECH = 50

const createConnection = () =>
  new RTCPeerConnection({
    // With `iceLite`, the browser searches for the way to this side. Only addresses of this machine are used.
    iceLite: true,
    iceServers: [],
    iceUseIpv4: false,
    iceUseIpv6: false,
    iceAdditionalHostAddresses: ['127.0.0.1'],
    iceInterfaceAddresses: { udp4: '127.0.0.1' },
    bundlePolicy: 'max-bundle',
    // The browser's own number for Opus. With any other number, it drops every packet without an error.
    codecs: { audio: [useOPUS({ payloadType: 111 })], video: [useVP8()] },
    headerExtensions: { audio: [useAudioLevelIndication()], video: [] },
  })

interface Arrivals {
  publish(publication: Publication): void
  unpublish(publication: Publication): void
}

/** The connection over which a client sends. The client names each track first, then offers it. */
export function createIncoming({ publish, unpublish }: Arrivals) {
  const connection = createConnection()
  /** Tracks that were named but not offered yet, by the client's own id for them. The offer repeats this id. */
  const named = new Map<string, TrackInfo>()
  const received = new Map<RTCRtpTransceiver, Publication>()

  function receive(transceiver: RTCRtpTransceiver) {
    const id = transceiver.receiver.remoteTrackId ?? ''
    const info = named.get(id)
    // A client also offers a track that it may not publish. It isn't in `named`, and is ignored here.
    if (!info) return
    named.delete(id)
    const publication = createPublication(info)
    received.set(transceiver, publication)
    transceiver.receiver.track.onReceiveRtp.subscribe((packet, extensions) => {
      const sound = extensions?.[RTP_EXTENSION_URI.audioLevelIndication] as { level: number } | undefined
      forward(publication, packet, !!sound && sound.level < SOFTEST_SPEECH)
    })
    publish(publication)
  }

  return {
    expect: (id: string, info: TrackInfo) => void named.set(id, info),
    /** Returns the track with this id, even if it was only named and hasn't arrived yet. */
    find: (sid: string) =>
      [...named.values(), ...[...received.values()].map(({ info }) => info)].find((info) => info.sid === sid),
    async answer({ sdp, id }: SessionDescription): Promise<Signal> {
      await connection.setRemoteDescription({ type: 'offer', sdp })
      await connection.setLocalDescription(await connection.createAnswer())
      for (const transceiver of connection.getTransceivers()) {
        const isSent = ['recvonly', 'sendrecv'].includes(transceiver.offerDirection)
        const publication = received.get(transceiver)
        if (isSent && !publication) receive(transceiver)
        if (!isSent && publication) unpublish(publication)
      }
      const value = new SessionDescription({ type: 'answer', sdp: connection.localDescription!.sdp, id })
      return { case: 'answer', value }
    },
    close() {
      // `connection.close` doesn't stop tracks that the client has taken back. Their reports would go on for ever.
      for (const { receiver } of received.keys()) receiver.stop()
      return connection.close()
    },
  }
}

/** The connection over which a client hears the others. Only one offer is open at a time, and later tracks wait. */
export function createOutgoing(tell: (signal: Signal) => void, fail: (error: unknown) => void) {
  const connection = createConnection()
  let waiting: (() => void)[] = []
  let isOffering = false
  let isClosed = false
  let offers = 0

  async function offer() {
    if (isOffering || isClosed || !waiting.length) return
    isOffering = true
    for (const add of waiting) add()
    waiting = []
    await connection.setLocalDescription(await connection.createOffer())
    const { sdp } = connection.localDescription!
    tell({ case: 'offer', value: new SessionDescription({ type: 'offer', sdp, id: ++offers }) })
  }

  return {
    hear(from: Member, { info, listeners }: Publication) {
      const track = new MediaStreamTrack({ kind: 'audio' })
      function pass(packet: RtpPacket) {
        const copy = packet.clone()
        // The ids of these extensions hold only for the sender's connection, so the extensions are removed.
        copy.header.extension = false
        copy.header.extensions = []
        track.writeRtp(copy)
      }
      const streams = [new MediaStream({ id: `${from.sid}|${info.sid}` })]
      listeners.add(pass)
      waiting.push(() => connection.addTransceiver(track, { direction: 'sendonly', streams }))
      offer().catch(fail)
      // Ends only the sound. The client drops the track itself, when the track's owner no longer lists it.
      return () => void listeners.delete(pass)
    },
    async accept({ sdp }: SessionDescription) {
      await connection.setRemoteDescription({ type: 'answer', sdp })
      isOffering = false
      await offer()
    },
    close() {
      isClosed = true
      return connection.close()
    },
  }
}
