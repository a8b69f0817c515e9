/** The product's reverse-domain identifier: both systems know the installed client by it. */
export const APP_ID = 'com.vostrala.client'
