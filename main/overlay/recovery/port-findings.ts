import type { OverlayFinding } from '../../../bridge'

const conflict = (message: string): OverlayFinding => ({
  code: 'port_conflict',
  severity: 'error',
  message,
  fixable: true,
})

/** The finding for a port conflict whose log names neither the address nor the port. */
export const genericPortConflict = conflict(
  '组网核心监听端口冲突（address already in use）。请退出加速器/VPN 后重试，或修复组网服务',
)

const listenerAddress = /(?:failed to listen on\s+|listener add failed\s+listener=)([^\s,]+)/i
const listenerPort = /(?:listen|bind).*?\bport\b[ \t]*(?:[:=][ \t]*)?(?:some\()?([1-9]\d{0,4})(?!\d)/i
const anyConflict = /address already in use|address_in_use|10048|eaddrinuse|端口.*占用/i
const processId = /\bpid[\s:=]+(\d{2,8})(?!\d)/i

/** Returns the most exact finding that the log allows: with the address, with the port, or with neither. */
function findConflict(text: string): OverlayFinding | null {
  const address = listenerAddress.exec(text)?.[1]
  if (address) return conflict(`组网核心监听失败：${address}（地址已被占用）`)
  const port = listenerPort.exec(text)?.[1]
  if (port && Number(port) <= 65_535)
    return conflict(`组网核心端口 ${port} 被占用（Win32 10048 / address already in use）`)
  return anyConflict.test(text) ? genericPortConflict : null
}

function findProgram(text: string): OverlayFinding | null {
  const pid = processId.exec(text)?.[1]
  if (!pid) return null
  return {
    code: 'port_conflict',
    severity: 'info',
    message: `日志提及占用相关进程 PID ${pid}`,
    fixable: false,
  }
}

/** Returns what a log says about a port conflict: its address or port, and the process that caused it. */
export function portConflictFindings(lines: string[]): OverlayFinding[] {
  const text = lines.join('\n')
  return [findConflict(text), findProgram(text)].filter((finding) => finding !== null)
}
