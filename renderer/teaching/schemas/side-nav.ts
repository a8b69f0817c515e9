import { defineSchema } from './schema'

export const sideNav = defineSchema({
  fields: {
    iconOnlyNav: null,
    links: null,
  },
  actions: ['isActive'],
})
