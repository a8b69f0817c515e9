export { displayName } from './display-name'
export { default as MedalBadge } from './MedalBadge.vue'
export { pointText } from './points'
