import { defineSchema } from './schema'

export const themeToggle = defineSchema({
  fields: {
    cycle: null,
    icon: '',
    label: '',
    name: '',
  },
  actions: [],
})
