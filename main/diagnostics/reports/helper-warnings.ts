import { isRecord, isText } from '../../ipc/read'
import type { Fields } from '../shapes'

const MOST_CODES = 32

const TEXTS: Record<string, (source: string) => string> = {
  collection_failed: () => 'Helper 诊断连接不可用，已尝试读取本地日志',
  log_limit_reached: (source) => `${source} 日志仅包含最近 256 KiB`,
  flush_failed: (source) => `${source} 日志写入确认失败，可能缺少最新内容`,
  permission_denied: (source) => `${source} 日志读取权限不足`,
  logs_unavailable: (source) => `${source} 日志尚未生成或无法读取`,
  unreadable: (source) => `${source} 部分日志无法读取`,
  read_failed: (source) => `${source} 部分日志无法读取`,
}
/** These warnings are normal: long logs are cut, and there is no crash log if the helper has never crashed. */
const IS_NORMAL = /:log_limit_reached$|^helper_crash:logs_unavailable$/

const statusOf = (code: string) => code.slice(code.indexOf(':') + 1)

/** Returns the text for a code of the form `<source>:<status>`. */
function helperWarningText(code: string): string {
  const status = statusOf(code)
  const text = Object.hasOwn(TEXTS, status) ? TEXTS[status] : undefined
  return text ? text(code.slice(0, code.indexOf(':'))) : code
}

/** Returns what was missing in the helper's data: all warnings for the report, and the useful ones for the user. */
export function helperWarnings({ warnings }: Fields): { report: string[]; user: string[] } {
  const codes = Array.isArray(warnings) ? warnings.filter(isText).slice(0, MOST_CODES) : []
  const isForUser = (code: string) => Object.hasOwn(TEXTS, statusOf(code)) && !IS_NORMAL.test(code)
  return { report: codes.map(helperWarningText), user: codes.filter(isForUser).map(helperWarningText) }
}

/** Returns a warning if the helper has another version. It is only for the report: the user can't change this. */
export function versionMismatch(clientVersion: string, { components }: Fields): string[] {
  const listed = Array.isArray(components) ? components.filter(isRecord) : []
  const version = listed.find(({ name }) => name === 'helper')?.version
  return isText(version) && version !== '' && version !== clientVersion
    ? [`helper_version_mismatch:client=${clientVersion},helper=${version}`]
    : []
}
