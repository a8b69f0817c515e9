import type { Club, ClubGathering } from '@vostrala/api/records/clubs'
import { computed, type Ref } from 'vue'
import { buildGatheringInviteText } from '../../chat'
import { gameName } from '../../core/catalog'
import { formatTime } from '../../core/format'
import { useCopied, type NoticeSlot } from '../../ui'

/** Copies the invitation to a gathering. `sharingGathering` then holds the gathering's id for a moment. */
export function useGatheringSharing(club: Readonly<Ref<Club | null>>, notice: NoticeSlot) {
  const { mark, copy } = useCopied<number>({ isInvite: true })

  async function shareGathering(gathering: ClubGathering) {
    const start = new Date(gathering.starts_at)
    const text = buildGatheringInviteText({
      club: club.value?.name ?? '俱乐部',
      playstyle: gathering.playstyle_label,
      intensity: gathering.intensity_label,
      game: gameName(gathering.game),
      when: `${start.getMonth() + 1}月${start.getDate()}日 ${formatTime(gathering.starts_at)}`,
      joined: gathering.joined,
      maxPlayers: gathering.max_players,
      clubId: gathering.club_id,
      gatheringId: gathering.id,
    })
    await copy(text, gathering.id).catch(notice.attempt('复制分享文案失败，请稍后再试'))
  }

  return { sharingGathering: computed(() => mark.value ?? 0), shareGathering }
}
