import { computed, ref } from 'vue'
import { useRoomSocial } from '../../chat'
import { bridge } from '../../core/bridge'
import { gameName } from '../../core/catalog'
import { featureFlags } from '../../core/data'
import { diagnosticsVisible } from '../../core/diagnostics-mode'
import { displayName, points } from '../../people'
import { startRoomOnboarding } from '../../teaching'
import { useCopied } from '../../ui'
import { useRoomTeams } from '../../voice'
import { rememberedRoomPassword } from '../gate'
import { useRoomEntry } from './entry'
import { useRoomExit } from './exit'
import { useRoomGame } from './game'
import { useRoomLoading } from './loading'
import { useRoomMatch } from './match'
import { useMemberLinks } from './member-links'
import { useMemberVoices } from './member-voices'
import { useMemberActions } from './members'
import { useRoomNetwork } from './network'
import { feedQualityLoops } from './quality'
import { useMediaMatch, useRoomRecording } from './recording'
import { useRoomPage, type RoomPage } from './room-page'
import { useRoomLock, useRoomNotice, useRoomTags } from './settings'
import { useRoomStreams } from './streams'
import { offerRoomTour, publishRoomToTour } from './tour'

export { RELOAD_WARNING } from './network'

export type RoomViewModel = ReturnType<typeof useRoomViewModel>

function useRoomChat({ roomId, hasSeat, notice }: RoomPage) {
  const roomSocial = useRoomSocial()
  notice.follow(() => (hasSeat.value ? roomSocial.error : ''), {
    label: '重试',
    run: () => void roomSocial.refresh(),
  })
  const openRoomChat = () => bridge().social.open({ view: 'messages', roomId, focusComposer: true })
  return { roomSocial, openRoomChat }
}

function useRoomSharing(page: RoomPage) {
  const inviting = ref(false)
  const { copied, copy } = useCopied()
  return {
    inviting,
    // The password with which the user has joined. The join gate remembers it.
    password: computed(() => (page.hasSeat.value ? rememberedRoomPassword(page.roomId) : '')),
    codeCopied: copied,
    copyRoomCode: (code: string) => copy(code).catch(page.notice.attempt('复制失败，请重试')),
  }
}

/** The model of the room's page. Each room has its own. */
export function useRoomViewModel() {
  const page = useRoomPage()
  const entry = useRoomEntry(page)
  const game = useRoomGame(page)
  const { mediaMatchId, refreshMediaMatch } = useMediaMatch(page)
  const { loading, load } = useRoomLoading(page, { connect: entry.connect, refreshMediaMatch })
  feedQualityLoops(page, load)
  offerRoomTour(page, { loading, progressDismissed: entry.progressDismissed })
  publishRoomToTour(page, game.launchable)

  const { route, session, roomId, room, roster, error, notice, state, activeRoom } = page
  const { hasSeat, isHost, blockedByActiveRoom, connected, connectionStopped, busy } = page
  return {
    route,
    session,
    roomId,
    room,
    roster,
    error,
    notice,
    state,
    activeRoom,
    hasSeat,
    isHost,
    blockedByActiveRoom,
    connected,
    connectionStopped,
    busy,
    loading,
    load,
    mediaMatchId,
    ...entry,
    ...game,
    ...useRoomExit(page, entry.progressDismissed),
    ...useRoomNetwork(page),
    ...useRoomLock(page),
    ...useRoomNotice(page),
    ...useRoomTags(page),
    ...useRoomSharing(page),
    ...useRoomStreams(page, load),
    ...useRoomMatch(page),
    ...useRoomRecording(page, mediaMatchId),
    ...useMemberActions(page),
    ...useMemberLinks(page),
    ...useMemberVoices(page),
    ...useRoomChat(page),
    roomTeams: useRoomTeams(),
    openRoomOnboarding: startRoomOnboarding,
    features: featureFlags,
    diagnosticsVisible,
    points,
    displayName,
    gameName,
  }
}
