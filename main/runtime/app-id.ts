/** The application's id, by which Windows and macOS recognise the installed client. */
export const APP_ID = 'com.vostrala.client'
