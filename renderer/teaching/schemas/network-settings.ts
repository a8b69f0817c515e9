import { defineSchema } from './schema'

export const networkSettings = defineSchema({
  fields: {
    confirmOff: false,
  },
  actions: ['networkForceRelay', 'setForceRelay', 'turnOff'],
})
