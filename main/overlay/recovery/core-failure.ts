import type { CoreFailureClass } from '../../../bridge'

// A dot matches no line break, so `a.*b` below always means: b follows a on the same line.
const notFound = 'no such file|enoent|file does not exist|cannot find the file specified|系统找不到指定的文件'
const missing = `${notFound}|not found|missing`
const component = 'vostrala-(?:netcore|netcli|helper)'
const listenerFailure = 'failed to listen on|listener listen error|listener add failed'
const addressInUse =
  'address already in use|\\baddrinuse\\b|(?:os error\\s+|code\\s*[:=]\\s*|win32\\s+)10048(?!\\d)|只允许使用一次'

const matcher = (...patterns: string[]) => {
  const pattern = new RegExp(patterns.join('|'))
  return (text: string) => pattern.test(text)
}
const isListenerFailure = matcher(listenerFailure)
const listenerFailsOnLine = matcher(`(?:${listenerFailure}).*(?:${addressInUse})`)
const isAddressInUse = matcher(addressInUse)
const isCauseLine = matcher('caused by:', '\\d:\\s', 'io error:')

/** Whether a listener failed because its address is in use. The core may write this cause in the lines below. */
function listenerFailsOverLines(text: string): boolean {
  const lines = text.split('\n')
  return lines.some((line, index) => {
    if (!isListenerFailure(line)) return false
    const below = lines.slice(index + 1, index + 6).filter((next) => next.trim())
    const end = below.findIndex((next) => !isCauseLine(next) && !isListenerFailure(next))
    return below.slice(0, end < 0 ? below.length : end).some(isAddressInUse)
  })
}

/** Log lines about servers that only measure the path to the internet. The room's network works without them. */
const sideLookup =
  /::common::stun\b|lookup host for stun failed|::common::dns:\s+system dns lookup timed out,\s+fallback to hickory/

const withoutSideLookups = (text: string) =>
  text
    .split('\n')
    .filter((line) => !sideLookup.test(line))
    .join('\n')

const hasDnsFailure = matcher('dns', 'lookup', 'no such host', 'name or service not known')

/** The first matching rule wins. A log often shows several symptoms, and the earlier rules are closer to the cause. */
const rules: [CoreFailureClass, (text: string) => boolean][] = [
  [
    'driver_initialization_failed',
    matcher(
      'driver_initialization_failed',
      'wintunstartsession failed',
      'wintun:.*failed to setup adapter',
      'rust tun error failed to create adapter',
    ),
  ],
  ['core_panic', matcher('core_panic', 'panicked at')],
  [
    'port_conflict',
    (text) => text.includes('address_in_use') || listenerFailsOnLine(text) || listenerFailsOverLines(text),
  ],
  [
    'ipv4_addr_conflict',
    matcher(
      'ipv4_addr_conflict',
      'failed to add ipv4 address.*(?:(?<!\\d)5010(?!\\d)|already exists|对象已存在)',
    ),
  ],
  [
    'helper_unavailable',
    matcher(
      'helper\\s*(?:连接断开|没连上|未连接|连接超时|管道)',
      '组网服务未连接',
      String.raw`\\\\\.\\pipe\\vostrala-helper`,
      String.raw`vostrala-helper\.sock`,
      String.raw`沃斯拉/helper\.sock`,
    ),
  ],
  [
    'core_spawn_blocked',
    matcher(
      'core_spawn_blocked',
      '组网核心启动被拦截',
      '(?:spawn_failed|起不来组网核心).*(?:access is denied|permission denied|拒绝访问|error_code[^\\d\\n]+5(?!\\d))',
    ),
  ],
  [
    'needs_elevation',
    matcher('permission denied', 'operation not permitted', 'access is denied', '拒绝访问'),
  ],
  [
    'backend_missing',
    matcher(
      `(?:spawn|exec|start|launch|open|stat).*(?:${notFound})`,
      `${component}.*(?:${missing})`,
      `(?:${missing}).*${component}`,
      '缺少组网组件',
    ),
  ],
  ['listener_allocation_failed', matcher('找不到一段连续空闲的端口')],
  ['port_conflict', matcher('address already in use', 'eaddrinuse', '端口.*占用', '占用.*端口')],
  [
    'bad_credential',
    matcher(
      '(?:authentication|authorization)[ \\t:_-]*(?:failed|failure|rejected|denied)',
      '(?:invalid|incorrect|wrong|mismatched)[ \\t_-]+(?:network[ \\t_-]+)?(?:secret|credential)',
      '(?:secret|credentials?)[ \\t_-]+(?:mismatch|invalid)',
      '认证失败',
      '密钥(?:错误|无效|不匹配)',
    ),
  ],
  ['core_unexpected_exit', matcher('unexpected_exit')],
  ['connector_prepare_timeout', matcher('resolve.*(?:timeout|timed out)', '(?:timeout|timed out).*resolve')],
  ['source_bind_addr_unavailable', matcher('bind addr fail.*(?:(?<!\\d)10049(?!\\d)|addrnotavailable)')],
  ['dns_failure', (text) => hasDnsFailure(withoutSideLookups(text))],
  ['connector_prepare_failed', (text) => withoutSideLookups(text).includes('resolve')],
  ['unreachable', matcher('connection refused', 'timed out', 'timeout', 'unreachable')],
]

/** Finds out from free text (a core's log, an error message) what went wrong. Returns `unknown` if no rule matches. */
export function classifyCoreFailure(lines: string[]): CoreFailureClass {
  const text = lines.join('\n').toLowerCase()
  return rules.find(([, matches]) => matches(text))?.[0] ?? 'unknown'
}
