export { useIdentitiesModel } from './identities-model'
export { default as IdentitiesCard } from './IdentitiesCard.vue'
export { default as IdentityDialogs } from './IdentityDialogs.vue'
