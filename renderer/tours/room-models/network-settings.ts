import { ref } from 'vue'
import type { DemoMembers } from '../scope/world'

export const networkSettings = (): DemoMembers<'NetworkSettings'> => ({
  networkForceRelay: ref(false),
})
