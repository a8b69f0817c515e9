import { isRecord, isText } from '../../../ipc/read'
import type { Fields } from '../../shapes'

/** Checks of the machine's own routes say nothing about a game's discovery. */
const OTHER_LAYERS = ['系统选路', '环境', '路由']
const WATCHED_NOTHING = 'selected_room_ipv4_pair_and_their_discovery_udp'

const fieldsOf = (value: unknown): Fields => (isRecord(value) ? value : {})

/** A probe that was sent to the other player and failed. */
function isFailedProbe({ status, layer, data }: Fields): boolean {
  const name = isText(layer) ? layer : ''
  if (status !== 'fail' || OTHER_LAYERS.includes(name)) return false
  return name.startsWith('单播') || (isRecord(data) && ('sent' in data || (data.kind ?? null) !== null))
}

const holdsFailedProbe = (value: unknown): boolean =>
  typeof value === 'object' &&
  value !== null &&
  ((isRecord(value) && isFailedProbe(value)) || Object.values(value).some(holdsFailedProbe))

/** Whether an observation shows how a game's search for its fellows fared, and not only that somebody looked. */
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
