import type { TransportProto } from '../../bridge'
import { runPreferenceMigrations } from '../core/preference-migrations'
import { storedRef } from '../core/stored'

// `app/main.ts` runs the migrations too, but only after this module has loaded and read the settings below.
runPreferenceMigrations()

const storedSwitch = (key: string) => storedRef(key, (text) => text === '1')

export const networkForceRelay = storedSwitch('vostrala.network.forceRelay')
export const networkLatencyFirst = storedSwitch('vostrala.network.latencyFirst')
export const networkTransportProto = storedRef<TransportProto>('vostrala.network.transportProto', (text) =>
  text === 'tcp' || text === 'udp' || text === 'both' ? text : 'auto',
)
export const networkCustomArgs = storedRef('vostrala.network.customArgs', (text) => text)
