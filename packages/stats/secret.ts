/**
 * The class of every place that shows a secret: authenticator secrets and their QR codes, recovery codes, login
 * QR codes, gift codes, room passwords, boarding codes. The session recorder leaves such places out whatever the
 * collector asks for.
 */
export const secretPlaceClass = 'vsl-secret'
