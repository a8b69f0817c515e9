/**
 * Every variable of the client's own but the two that users may set, the network that is only played, and Node's switch
 * that takes any server for the platform.
 */
const DEVELOPMENT =
  /^(?:VSL_(?!CLIENT_RUNTIME$|UPDATE_CHANNEL$)\w*|VOSTRALA_OVERLAY_MOCK|NODE_TLS_REJECT_UNAUTHORIZED)$/i

/**
 * They show other pages, name another helper and other files, let anybody answer its requests, all under the client's signature and with its rights,
 * and any program of the user can set them. An installed client takes them out of its environment before anything
 * reads that, so nobody has to ask again.
 */
export function forgetDevelopmentVariables(env: NodeJS.ProcessEnv) {
  for (const name of Object.keys(env)) if (DEVELOPMENT.test(name)) delete env[name]
  if (env.VSL_CLIENT_RUNTIME === 'development') delete env.VSL_CLIENT_RUNTIME
}
