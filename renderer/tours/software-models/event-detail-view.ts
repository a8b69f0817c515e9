/*
 * Supplies the demo event page with an event that is open for signup and has no registration yet.
 * The members are fixed except for `shareCopied`, which the guarded copy action sets.
 */
import { ref } from 'vue'
import { formatMonthDayTime } from '../../core/format'
import { answeredQuery } from '../scope/look-alikes'
import type { DemoMembers } from '../scope/world'
import type { SoftwareDemo } from './demo'

export function eventDetailView(demo: SoftwareDemo): DemoMembers<'EventDetailView'> {
  // Made on each call, so a page with a new model starts without the copied mark.
  const shareCopied = ref(false)
  return {
    event: ref(demo.event),
    eventQuery: answeredQuery(),
    eventTierText: { casual: '休闲活动' },
    eventTime: formatMonthDayTime,
    status: ref('报名中'),
    phase: ref('open'),
    ended: ref(false),

    registration: ref(null),
    registrationsQuery: answeredQuery(),
    enrollOpen: ref(true),
    enrollWindow: ref('活动开始前'),
    enrollPhaseText: { open: '报名中' },
    signupLabel: ref('报名参加'),

    teamsQuery: answeredQuery(),
    bracket: ref(null),
    bracketQuery: answeredQuery(),

    shareCopied,
    copyShare: demo.world.guarded(() => void (shareCopied.value = true)),
  }
}
