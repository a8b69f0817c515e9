import type { CommandLine } from 'electron'

/**
 * Every variable of the client's own but the two that users may set, the network that is only played, and Node's switch
 * that takes any server for the platform.
 */
const DEVELOPMENT =
  /^(?:VSL_(?!CLIENT_RUNTIME$|UPDATE_CHANNEL$)\w*|VOSTRALA_OVERLAY_MOCK|NODE_TLS_REJECT_UNAUTHORIZED)$/i

/** Let another program drive the pages, and take any server for the platform. */
const DEVELOPMENT_SWITCHES = ['remote-debugging-port', 'remote-debugging-pipe', 'ignore-certificate-errors']

/**
 * What is only for development shows other pages, names another helper and other files, or lets anybody answer the
 * client's requests, all under its signature and with its rights, and any program of the user can set it. An installed
 * client forgets it before anything reads it, so nobody has to ask again.
 */
export function forgetDevelopmentSettings(
  env: NodeJS.ProcessEnv,
  commandLine: Pick<CommandLine, 'removeSwitch'>,
) {
  for (const name of Object.keys(env)) if (DEVELOPMENT.test(name)) delete env[name]
  if (env.VSL_CLIENT_RUNTIME === 'development') delete env.VSL_CLIENT_RUNTIME
  for (const name of DEVELOPMENT_SWITCHES) commandLine.removeSwitch(name)
}
