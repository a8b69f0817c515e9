import { featureFlags } from '../../core/data'
import { diagnosticsVisible, onDiagnosticsTitleDblClick } from '../../core/diagnostics-mode'
import { formatDate } from '../../core/format'
import { useSession } from '../../core/session'
// ../identities/index.ts can't be imported here: its cards import profile-model.ts, which imports this file.
import { useIdentitiesModel } from '../identities/identities-model'
import { useAbout } from './about/about'
import { useSignOut } from './about/sign-out'
import { useBasicInfo } from './basic/basic-info'
import { useClubApplications } from './club-application/club-applications'
import { usePurchases } from './purchases/purchases'

/** The model of the personal centre. The part for each card is in a file of its own. */
export function useProfileViewModel() {
  const { currentUser, myClubs } = useSession()
  return {
    session: currentUser,
    clubs: myClubs,
    features: featureFlags,
    diagnosticsVisible,
    onDiagnosticsTitleDblClick,
    date: formatDate,
    ...useBasicInfo(),
    ...useIdentitiesModel(),
    ...usePurchases(),
    ...useClubApplications(),
    ...useAbout(),
    ...useSignOut(),
  }
}
