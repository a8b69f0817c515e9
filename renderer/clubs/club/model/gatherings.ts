/*
 * Lists the club's gatherings that are still to start, keeps the list fresh, and signs the user up
 * or off. The server's list passes through `useUpcoming`, whose own timer drops gatherings as they
 * start, without waiting for the next poll. Polling, the refresh button and the sign-up step all
 * depend on the same resource, and its data also decides when an old failure message goes.
 */
import type { ClubGathering } from '@vostrala/api/records/clubs'
import { computed, reactive, ref, watch } from 'vue'
import { featureFlags, refreshResources } from '../../../core/data'
import { useResource } from '../../../core/resources'
import { pollWhileVisible, windowVisible } from '../../../ui'
import { changeSignUp } from '../../gatherings/sign-up'
import type { ClubPage } from './club-page'
import { useListRefresh } from './list-refresh'
import type { ClubsMembers } from './members'
import { useStep } from './step'

const POLL_MS = 30_000
/** A longer timer would fire too late if the machine slept or its clock was changed meanwhile. */
const LONGEST_WAIT_MS = 60_000

const startOf = ({ starts_at }: ClubGathering) => Date.parse(starts_at)

/** The gatherings that haven't started yet. Each one is removed from the list when it starts. */
function useUpcoming(all: () => readonly ClubGathering[]) {
  const now = ref(Date.now())
  // A gathering that starts exactly now is dropped. So is one whose date can't be parsed, since no
  // comparison with NaN is true, and `Math.min` below therefore never gets NaN.
  const upcoming = computed(() => all().filter((gathering) => startOf(gathering) > now.value))

  watch(
    [all, windowVisible],
    ([, visible], _before, onCleanup) => {
      // Belongs to one run of the watcher. The cleanup cancels it before the next run, so two
      // chains of timers never tick side by side.
      let timer: ReturnType<typeof setTimeout> | undefined
      function tick() {
        // Must come first: `upcoming` is computed from it, so the starts read below all lie ahead
        // and the wait is positive.
        now.value = Date.now()
        // No timer runs while the window is hidden or nothing is ahead. The watcher calls `tick`
        // again when either changes, which brings the list up to date at once.
        if (!visible || upcoming.value.length === 0) return
        // For a next start 150 seconds away, the waits are 60, 60 and 30 seconds.
        const next = Math.min(...upcoming.value.map(startOf)) - now.value
        timer = setTimeout(tick, Math.min(next, LONGEST_WAIT_MS))
      }
      tick()
      onCleanup(() => clearTimeout(timer))
    },
    { immediate: true },
  )
  return upcoming
}

export function useClubGatherings(page: ClubPage) {
  const { clubId } = page
  const gatherings = useResource('club-gatherings', () => [clubId.value], {
    enabled: () => page.shown.value && featureFlags.club_gatherings,
  })
  const clubGatherings = useUpcoming(() => gatherings.data.value)
  const { refreshing, refresh } = useListRefresh(page, 'club-gatherings', gatherings)

  pollWhileVisible(() => {
    if (featureFlags.club_gatherings && page.shown.value && !gatherings.loading.value)
      void refreshResources(['club-gatherings'])
  }, POLL_MS)

  // The mark is the id of the gathering being changed, with 0 for none, so the page can tell which
  // one is busy. Joining and leaving share the step, so only one change runs at a time.
  const { running: gatheringAction, run, outdate } = useStep(page, 0)
  // Joined into a string for the watcher, so a poll that brings a new array with the same ids
  // doesn't remove a message.
  const joined = () => gatherings.data.value.filter(({ joined_by_me }) => joined_by_me).map(({ id }) => id)
  // Removes the message of a failure when the list shows that the server has completed the request after all.
  watch(() => joined().join(), outdate)
  const change = (joins: boolean, otherwise: string) => (gatheringId: number) =>
    run(gatheringId, otherwise, () => changeSignUp(clubId.value, gatheringId, joins))

  return {
    gatheringsQuery: reactive(gatherings),
    gatheringsLoading: gatherings.loading,
    clubGatherings,
    refreshingGatherings: refreshing,
    refreshGatherings: refresh,
    gatheringAction,
    joinGathering: change(true, '报名失败'),
    leaveGathering: change(false, '退出失败'),
  } satisfies ClubsMembers
}
