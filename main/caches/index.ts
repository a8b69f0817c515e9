export { createAccountCaches } from './account-caches'
export { serveAccountCaches } from './channels'
