import type { OverlayFinding } from '../../bridge'

const MOST_FINDINGS = 4

const conflict = (message: string): OverlayFinding => ({
  code: 'port_conflict',
  severity: 'error',
  message,
  fixable: true,
})

/** For a conflict whose log names neither address nor port. */
export const genericPortConflict = conflict(
  '组网核心监听端口冲突（address already in use）。请退出加速器/VPN 后重试，或修复组网服务',
)

const distinct = (text: string, pattern: RegExp) => [
  ...new Set(Array.from(text.matchAll(pattern), (match) => match[1] as string)),
]

function conflicts(text: string): OverlayFinding[] {
  const addresses = distinct(
    text,
    /(?:failed to listen on\s+|listener add failed\s+listener=)([^\s,]+?):?(?=[\s,]|$)/gi,
  )
  if (addresses.length > 0)
    return addresses.map((address) => conflict(`组网核心监听失败：${address}（地址已被占用）`))

  const port = distinct(
    text,
    /(?:listen|bind).*?\bport\b[ \t]*(?:[:=][ \t]*)?(?:some\()?([1-9]\d{0,4})(?!\d)/gi,
  ).find((candidate) => Number(candidate) <= 65_535)
  if (port) return [conflict(`组网核心端口 ${port} 被占用（Win32 10048 / address already in use）`)]

  return /address already in use|address_in_use|10048|eaddrinuse|端口.*占用/i.test(text)
    ? [genericPortConflict]
    : []
}

/** What a log says about the addresses, the port and the program behind a port conflict. */
export function portConflictFindings(lines: string[]): OverlayFinding[] {
  const text = lines.join('\n')
  const found = conflicts(text)
  const pid = /\bpid[\s:=]+(\d{2,8})(?!\d)/i.exec(text)?.[1]
  if (found.length > 0 && pid)
    found.push({
      code: 'port_conflict',
      severity: 'info',
      message: `日志提及占用相关进程 PID ${pid}`,
      fixable: false,
    })
  return found.slice(0, MOST_FINDINGS)
}
