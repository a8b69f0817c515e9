import type { CommandLine } from 'electron'

/**
 * The environment variables for development: all with the prefix `VSL_` but the two that users may set, the one that
 * simulates the room network, and Node.js's own that turns off the check of server certificates.
 */
const DEVELOPMENT =
  /^(?:VSL_(?!CLIENT_RUNTIME$|UPDATE_CHANNEL$)\w*|VOSTRALA_OVERLAY_MOCK|NODE_TLS_REJECT_UNAUTHORIZED)$/i

/** Switches that let another program control the pages, or turn off the check of server certificates. */
const DEVELOPMENT_SWITCHES = ['remote-debugging-port', 'remote-debugging-pipe', 'ignore-certificate-errors']

/**
 * Removes the settings for development. Any program of the user can set them. With them it could make the client load
 * other pages, files or another helper, with the client's signature and rights, or answer its requests. An installed
 * client removes them before anything reads them, so no other code has to check for them.
 */
export function forgetDevelopmentSettings(
  env: NodeJS.ProcessEnv,
  commandLine: Pick<CommandLine, 'removeSwitch'>,
) {
  for (const name of Object.keys(env)) if (DEVELOPMENT.test(name)) delete env[name]
  if (env.VSL_CLIENT_RUNTIME === 'development') delete env.VSL_CLIENT_RUNTIME
  for (const name of DEVELOPMENT_SWITCHES) commandLine.removeSwitch(name)
}
