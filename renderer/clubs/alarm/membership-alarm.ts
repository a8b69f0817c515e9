import type { RoomDetail } from '@vostrala/api/records/rooms'
import { shallowRef, watch } from 'vue'
import { getClubDetail } from '../../core/api/clubs'
import { invalidateResources } from '../../core/api/mutation'
import { isClubStaff, useAccount, useLatest } from '../../core/data'
import { clubEntry } from '../../core/directories'
import { cachedRef, fetchResource } from '../../core/resources'
import { refreshMe } from '../../core/session'
import { readStored, writeStored } from '../../core/stored'
import { isMembershipArriving } from '../../membership'
import { playAlarmSound, stopAlarmSound } from './alarm-sound'
import { dueWarning, lastingMembership } from './due-warning'

const POLL_MS = 20_000
const FIRED_KEY = 'vsl.membership-alarm.fired'
const MOST_KEYS = 40

/** The notice that `MembershipAlarm` shows. An empty `label` means that the membership has run out. */
export const membershipAlarm = shallowRef<{ clubId: number; label: string; expiresAt: string }>()

/** The keys of the warnings given so far, newest last. They survive a restart. */
let fired: string[] = []

function loadFired() {
  try {
    const stored: unknown = JSON.parse(readStored(FIRED_KEY) ?? '[]')
    if (Array.isArray(stored)) fired = stored
  } catch {
    // A damaged entry is replaced at the next warning.
  }
}

function addFired(key: string) {
  fired = [...fired, key].slice(-MOST_KEYS)
  writeStored(FIRED_KEY, JSON.stringify(fired))
}

function clearAlarm() {
  membershipAlarm.value = undefined
  stopAlarmSound()
}

function evaluate({ event_id, club_id }: RoomDetail) {
  // Neither an event's players nor a club's staff need a membership to stay.
  if (event_id != null || isClubStaff(club_id)) return clearAlarm()
  const { myClubs } = useAccount()
  // A room of the lobby has no club. A membership of any club lets the user stay there.
  const memberships = club_id == null ? myClubs : myClubs.filter((entry) => entry.club_id === club_id)
  const told = membershipAlarm.value
  if (told && told.expiresAt !== lastingMembership(memberships)?.access_until) clearAlarm()
  const due = dueWarning(memberships, Date.now(), fired)
  // If the user has just bought a renewal that the account doesn't show yet, no warning is needed.
  if (!due || isMembershipArriving(due.membership.club_id)) return
  // The key is saved first: if a later step failed without it, the sound would be repeated every 20 seconds.
  addFired(due.key)
  playAlarmSound(due.sound)
  const { club_id: clubId, access_until: expiresAt } = due.membership
  membershipAlarm.value = { clubId, label: due.label, expiresAt }
  // Loads the club's name for the notice, if no reply has contained it yet.
  if (!clubEntry(clubId)) getClubDetail(clubId).catch(() => {})
  if (due.label) return
  refreshMe().catch(() => {})
  invalidateResources(['club-detail', 'club-pricing', 'events'])
}

/** Warns a user in a room before the membership that they need there runs out. Returns a function that ends this. */
export function watchMembershipAlarm(): () => void {
  const account = useAccount()
  const latest = useLatest()
  loadFired()

  function watchRoom(roomId: number) {
    const cached = cachedRef('room-detail', [roomId])
    const visit = latest.begin()
    let polling = false

    async function poll() {
      if (polling) return
      polling = true
      try {
        const room = cached.value ?? (await fetchResource('room-detail', [roomId]))
        if (!visit.aborted) evaluate(room)
      } catch {
        // Nothing to do: the timer asks again.
      } finally {
        polling = false
      }
    }

    void poll()
    const timer = setInterval(poll, POLL_MS)
    // Checks again as soon as the memberships change, so that a renewal removes the notice at once.
    const stopMemberships = watch(() => account.myClubs, poll)
    return () => {
      latest.end()
      clearInterval(timer)
      stopMemberships()
    }
  }

  const stop = watch(
    [() => account.currentUser?.id, () => account.currentActiveRoom?.id],
    ([userId, roomId], _before, onCleanup) => {
      clearAlarm()
      if (userId !== undefined && roomId !== undefined) onCleanup(watchRoom(roomId))
    },
    { immediate: true, flush: 'sync' },
  )
  return () => {
    stop()
    clearAlarm()
  }
}
