import { computed, watch } from 'vue'
import type { OverlayPeer } from '../../../bridge'
import {
  chooseQualityAnchor,
  loadRoomNetQuality,
  markOverlayHost,
  setRoomQualitySample,
  type RoomQualitySample,
} from '../../seat'
import { peerOf } from './member-links'
import type { RoomPage } from './room-page'

const SAMPLE_MS = 20_000

function summarize(roomId: number, peers: OverlayPeer[]): RoomQualitySample {
  const latencies = peers.flatMap(({ latencyMs }) => latencyMs ?? [])
  const losses = peers.flatMap(({ lossPct }) => lossPct ?? [])
  const sum = latencies.reduce((total, latency) => total + latency, 0)
  const relayed = peers.some(({ link }) => link === 'relay')
  return {
    roomId,
    latencyMs: latencies.length > 0 ? Math.round(sum / latencies.length) : null,
    lossPct: losses.length > 0 ? Math.round(Math.max(...losses)) : null,
    link: peers.length === 0 ? '' : relayed ? 'relay' : 'p2p',
  }
}

/** Tells `seat` what only the room's page knows: the host, the member to measure against, and the members' links. */
export function feedQualityLoops(page: RoomPage, load: () => Promise<void>): void {
  const { roomId, roster, isHost, isActiveHere, connected } = page

  // The watcher is synchronous, because an entry asks who the host is immediately after the room has loaded.
  watch(isHost, (hosts) => markOverlayHost(roomId, hosts), { immediate: true, flush: 'sync' })

  const anchor = computed(() => {
    const host = roster.value.find(({ user_id }) => user_id === page.room.value?.host_user_id)
    return (!isHost.value && host?.virtual_ip) || null
  })
  // The anchor is the member to whom the link is measured. `seat` forgets it with the active room, so it is set again.
  watch(
    [anchor, isActiveHere, connected],
    () => isActiveHere.value && chooseQualityAnchor(roomId, anchor.value),
    { immediate: true },
  )

  function sample() {
    const others = roster.value.filter(({ user_id }) => user_id !== page.session.value?.id)
    const peers = others.flatMap((member) => peerOf(page.state.value, member) ?? [])
    setRoomQualitySample(summarize(roomId, peers))
    void load()
  }

  watch(
    connected,
    (up, _before, onCleanup) => {
      if (!up) return
      void loadRoomNetQuality(roomId)
      sample()
      const timer = setInterval(sample, SAMPLE_MS)
      onCleanup(() => {
        clearInterval(timer)
        setRoomQualitySample(null)
      })
    },
    { immediate: true },
  )
}
