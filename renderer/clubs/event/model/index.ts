import { useTeamAbout } from './about'
import { usePageActions } from './actions'
import { useEventRecord } from './event'
import { useEventMatches } from './matches'
import { useEventRegistration } from './registration'
import { useEventCopies } from './sharing'
import { useEventTeams } from './teams'

/** The model of an event's page. */
export function useEventDetailViewModel(slug: string) {
  const actions = usePageActions()
  const record = useEventRecord(slug)
  const registration = useEventRegistration(record, actions)
  const teams = useEventTeams(record, registration, actions)
  const { busy, actionError } = actions
  return {
    busy,
    actionError,
    ...record,
    ...registration,
    ...teams,
    ...useTeamAbout(record, teams, actions),
    ...useEventMatches(slug, record, registration, actions),
    ...useEventCopies(record, registration, actions),
  }
}
