import { expect, test } from 'vitest'
import { classifyCoreFailure } from './core-failure'
import { portConflictFindings } from './port-findings'

test.each([
  // One line for each rule, in their order.
  ['driver_initialization_failed', 'Wintun: error: Failed to setup adapter (problem code 0x38)'],
  ['core_panic', "thread 'main' panicked at src/main.rs:3"],
  ['port_conflict', 'failed to listen on tcp://0.0.0.0:11010: Os { code: 10048, kind: AddrInUse }'],
  ['ipv4_addr_conflict', 'failed to add ipv4 address: 对象已存在。 (os error 5010)'],
  ['helper_unavailable', 'helper 连接断开'],
  ['core_spawn_blocked', 'spawn_failed {"error_code": 5}'],
  ['needs_elevation', 'tun: Operation not permitted'],
  ['backend_missing', 'exec "vostrala-netcore": No such file or directory'],
  ['listener_allocation_failed', '找不到一段连续空闲的端口'],
  ['port_conflict', '端口 11010 已被占用'],
  ['bad_credential', 'peer rejected: invalid network_secret'],
  ['core_unexpected_exit', 'core_failure_kind=unexpected_exit'],
  ['connector_prepare_timeout', 'resolve r1.example timed out'],
  ['source_bind_addr_unavailable', 'bind addr fail: os error 10049'],
  ['dns_failure', 'lookup r1.example: no such host'],
  ['connector_prepare_failed', 'could not resolve connector'],
  ['unreachable', 'connect: connection refused'],
  ['unknown', 'bye'],
  // The socket of an installed helper: its present path on macOS, its old path, and the pipe on Windows.
  ['helper_unavailable', 'connect ENOENT /Library/Application Support/沃斯拉/helper.sock'],
  ['helper_unavailable', 'connect ENOENT /var/run/vostrala-helper.sock'],
  ['helper_unavailable', String.raw`open \\.\pipe\vostrala-helper: Access is denied`],
  // Where two rules match, the one nearer to the cause wins.
  ['needs_elevation', 'bind addr fail: os error 10049\naccess is denied'],
  ['core_spawn_blocked', '起不来组网核心: permission denied'],
  ['port_conflict', 'listener add failed\n\nCaused by:\n  0: io error: os error 10048'],
  // An error code below another message isn't the cause of the listener's failure.
  ['unknown', 'listener add failed\nretrying\n0: os error 10048'],
  // The error code must be a whole number, and on the same line as the message.
  ['unknown', 'bind addr fail: 110049'],
  ['unknown', 'bind addr fail\n10049'],
  // Failed lookups that only measure the path to the internet don't count as a DNS failure of the room.
  ['unknown', 'core::common::stun lookup host for stun failed'],
  ['unreachable', 'core::common::dns: system dns lookup timed out, fallback to hickory'],
])('%s: %s', (expected, text) => {
  expect(classifyCoreFailure(text.split('\n'))).toBe(expected)
})

test.each([
  [
    'the listener by its address',
    'failed to listen on udp://0.0.0.0:11010, bind port 11010, pid=4711',
    ['组网核心监听失败：udp://0.0.0.0:11010（地址已被占用）', '日志提及占用相关进程 PID 4711'],
  ],
  [
    'the port',
    'bind failed: local port = Some(11012): eaddrinuse',
    ['组网核心端口 11012 被占用（Win32 10048 / address already in use）'],
  ],
  [
    'neither',
    'eaddrinuse',
    ['组网核心监听端口冲突（address already in use）。请退出加速器/VPN 后重试，或修复组网服务'],
  ],
  ['no conflict at all', 'core started on port 70000', []],
])('a port conflict names %s', (_case, text, messages) => {
  expect(portConflictFindings(text.split('\n')).map((found) => found.message)).toEqual(messages)
})
