/** Sends these hosts to their local ports, and trusts the certificate with that key there. */
export function hostSwitches(hosts: Record<string, number>, spki?: string) {
  const rules = Object.entries(hosts).map(([host, port]) => `MAP ${host} 127.0.0.1:${port}`)
  if (rules.length === 0) return []
  return [
    `--host-resolver-rules=${rules.join(', ')}`,
    // A system proxy looks the names up itself, and would reach the real hosts.
    '--no-proxy-server',
    ...(spki ? [`--ignore-certificate-errors-spki-list=${spki}`] : []),
  ]
}

interface Start {
  application: string
  args?: string[]
  userData?: string
  debugPort?: number
  inspectPort?: number
  hosts?: Record<string, number>
  spki?: string
}

/**
 * The command line of the real shell and of its stand-in, so that the client finds the same `process.argv` in both.
 * Our switches come first: on Windows the shell refuses to start when one follows a link.
 */
export const shellArguments = ({
  application,
  args = [],
  userData,
  debugPort,
  inspectPort,
  hosts = {},
  spki,
}: Start) => [
  ...(inspectPort === undefined ? [] : [`--inspect=${inspectPort}`]),
  ...(debugPort ? [`--remote-debugging-port=${debugPort}`] : []),
  ...(userData ? [`--user-data-dir=${userData}`] : []),
  ...hostSwitches(hosts, spki),
  application,
  ...args,
]
