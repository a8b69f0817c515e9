import { isRecord, isText } from '../../../ipc/read'
import type { Fields } from '../../shapes'

/** The layers of checks that are about the machine's own routes, and not about a game's search for players. */
const OTHER_LAYERS = ['系统选路', '环境', '路由']
const WATCHED_NOTHING = 'selected_room_ipv4_pair_and_their_discovery_udp'

const fieldsOf = (value: unknown): Fields => (isRecord(value) ? value : {})

/** Whether a check is a probe that was sent to the other player and has failed. */
function isFailedProbe({ status, layer, data }: Fields): boolean {
  const name = isText(layer) ? layer : ''
  if (status !== 'fail' || OTHER_LAYERS.includes(name)) return false
  return name.startsWith('单播') || (isRecord(data) && ('sent' in data || (data.kind ?? null) !== null))
}

const holdsFailedProbe = (value: unknown): boolean =>
  typeof value === 'object' &&
  value !== null &&
  ((isRecord(value) && isFailedProbe(value)) || Object.values(value).some(holdsFailedProbe))

/** Whether an observation has any result about a game's search for players. */
export function discoveryEvidenceEligible(evidence: unknown): boolean {
  if (!isRecord(evidence)) return false
  const { helper, game_discovery_followup: followup, selected_ports_changed: havePortsChanged } = evidence
  const { status, scope } = fieldsOf(fieldsOf(helper).game_discovery)
  return (
    status === 'present' ||
    fieldsOf(fieldsOf(followup).game_discovery).status === 'present' ||
    (status === 'unavailable' && scope === WATCHED_NOTHING) ||
    (isRecord(followup) && havePortsChanged === true) ||
    holdsFailedProbe(helper)
  )
}
