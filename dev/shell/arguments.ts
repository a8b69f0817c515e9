/** Returns switches that map these hosts to local ports and accept the certificate with the key digest `spki` there. */
export function hostSwitches(hosts: Record<string, number>, spki?: string) {
  const rules = Object.entries(hosts).map(([host, port]) => `MAP ${host} 127.0.0.1:${port}`)
  if (rules.length === 0) return []
  return [
    `--host-resolver-rules=${rules.join(', ')}`,
    // A system proxy would look the names up by itself, and so reach the real hosts.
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
 * Returns the command line for the real shell or its stand-in, so that the client finds the same `process.argv` in
 * both. Our switches come first: on Windows, the shell refuses to start if a switch follows a URL.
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
