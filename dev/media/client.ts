/*
 * Runs the signalling of one client over its WebSocket: decodes its requests, answers them, and
 * ties two media connections to the channel. What the client sends arrives over `incoming` and is
 * published in the channel, and what it hears goes out over `outgoing`. Requests run one at a time
 * in a queue. A failed request, a closed socket and a `leave` all finish in `member.end`, which
 * does its work just once.
 */
import {
  JoinResponse,
  LeaveRequest,
  LeaveRequest_Action,
  Pong,
  RequestResponse,
  RequestResponse_Reason,
  SignalRequest,
  SignalResponse,
  TrackInfo,
  TrackPublishedResponse,
  TrackType,
  type AddTrackRequest,
} from '@livekit/protocol'
import type { WebSocket } from 'ws'
import type { Channel } from './channel'
import { createIncoming, createOutgoing } from './connections'
import { newSid, participantInfo, type Member, type Signal } from './member'
import type { Grant } from './token'

const send = (socket: WebSocket, message: Signal) => socket.send(new SignalResponse({ message }).toBinary())

/** Tells the client to join again, because no state is kept that it could resume. */
export function refuseResume(socket: WebSocket) {
  send(socket, { case: 'leave', value: new LeaveRequest({ action: LeaveRequest_Action.RECONNECT }) })
}

/** Serves one client from its greeting to its end. */
export function serveClient(socket: WebSocket, grant: Grant, channel: Channel, log: (line: string) => void) {
  const tell = (signal: Signal) => send(socket, signal)
  let hasEnded = false

  // Errors after the end are not logged, since closing the connections can make work in progress
  // fail. `end` gets no reason here, so the socket just breaks and the client connects again.
  function fail(error: unknown) {
    if (!hasEnded) log(`media failed for ${grant.identity}: ${error instanceof Error ? error.stack : error}`)
    member.end()
  }

  const outgoing = createOutgoing(tell, fail)
  // These callbacks use `member`, which is declared below. That works because they run only while
  // an offer is answered.
  const incoming = createIncoming({
    publish: (publication) => channel.publish(member, publication),
    unpublish: (publication) => channel.unpublish(member, publication),
  })
  const member: Member = {
    ...grant,
    sid: newSid('PA'),
    publications: new Set(),
    version: 0,
    tell,
    hear: outgoing.hear,
    end(reason) {
      if (hasEnded) return
      // Set before the rest, because closing the socket fires its `close` event, which calls `end`
      // again.
      hasEnded = true
      void Promise.allSettled([incoming.close(), outgoing.close()])
      channel.leave(member)
      if (reason === undefined) return socket.terminate()
      tell({ case: 'leave', value: new LeaveRequest({ reason, action: LeaveRequest_Action.DISCONNECT }) })
      socket.close()
    },
  }

  function addTrack(request: AddTrackRequest) {
    if (!member.canPublish) {
      const reason = RequestResponse_Reason.NOT_ALLOWED
      const value = new RequestResponse({ reason, request: { case: 'addTrack', value: request } })
      return tell({ case: 'requestResponse', value })
    }
    const { cid, name, type, source, muted, width, height } = request
    const mimeType = type === TrackType.AUDIO ? 'audio/opus' : 'video/VP8'
    const track = new TrackInfo({ sid: newSid('TR'), name, type, source, muted, width, height, mimeType })
    // The track is only named here. It is published when an offer brings the same `cid`.
    incoming.expect(cid, track)
    tell({ case: 'trackPublished', value: new TrackPublishedResponse({ cid, track }) })
  }

  async function handle({ message }: SignalRequest) {
    if (hasEnded) return
    switch (message.case) {
      case 'offer':
        return tell(await incoming.answer(message.value))
      case 'answer':
        return outgoing.accept(message.value)
      case 'addTrack':
        return addTrack(message.value)
      case 'mute': {
        // `find` returns the very object that `forward` checks for each packet, so the change
        // stops or restarts the flow to listeners at once.
        const track = incoming.find(message.value.sid)
        if (track) track.muted = message.value.muted
        return channel.announce(member)
      }
      case 'ping':
        return tell({ case: 'pong', value: BigInt(Date.now()) })
      case 'pingReq': {
        const value = new Pong({ lastPingTimestamp: message.value.timestamp, timestamp: BigInt(Date.now()) })
        return tell({ case: 'pongResp', value })
      }
      case 'leave':
        return member.end(message.value.reason)
    }
  }

  // Messages are handled one after the other, because an offer must find the track that was named before it.
  let handled = Promise.resolve()
  socket.on('message', (data: Buffer) => {
    // Decoding happens inside the chain, so an unreadable message also ends in `fail`. The `catch`
    // leaves the chain resolved, and messages still queued then stop at `hasEnded`.
    handled = handled.then(() => handle(SignalRequest.fromBinary(data))).catch(fail)
  })
  socket.on('close', () => member.end())

  channel.join(member, (others) => {
    const value = new JoinResponse({
      room: { sid: channel.sid, name: channel.name },
      participant: participantInfo(member),
      otherParticipants: others.map((other) => participantInfo(other)),
      serverInfo: { version: '1.8.0', protocol: 15 },
      subscriberPrimary: false,
      pingInterval: 5,
      pingTimeout: 15,
    })
    tell({ case: 'join', value })
  })
}
