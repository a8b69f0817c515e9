import { ref } from 'vue'
import { answeredQuery } from '../scope/look-alikes'
import type { DemoMembers } from '../scope/world'

export function profileView(): DemoMembers<'ProfileView'> {
  return {
    clubs: ref([]),
    hideToTray: ref(true),

    identities: ref({ items: [], has_password: true }),
    identitiesQuery: answeredQuery(),
    hasPassword: ref(true),
    mfaQuery: answeredQuery(),
    newRecoveryCodes: ref([]),
    applicationsQuery: answeredQuery(),

    updateChecking: ref(false),
    updateError: ref(''),
    updateResult: ref(null),
    updateArtifact: ref(null),
  }
}
