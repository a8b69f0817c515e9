/*
 * Joins the sign-in list, its forms and the authenticator into one flat model.
 */
import { useAuthenticator } from './authenticator'
import { useEmailForm, usePasswordForm, usePhoneForm } from './contact-forms'
import { useIdentityList } from './identity-list'
import { useOAuthBinding } from './oauth-binding'
import { useSteamLibrary } from './steam-library'

/** The ways to sign in to the account, and its protection. */
export function useIdentitiesModel() {
  // Created first and once, because the Steam library and the email form read the same
  // `identities`.
  const list = useIdentityList()
  return {
    ...list,
    ...useOAuthBinding(),
    ...useSteamLibrary(list.identities),
    ...usePhoneForm(),
    ...useEmailForm(list.identities),
    ...usePasswordForm(),
    ...useAuthenticator(),
  }
}
