import type { ProblemContext } from '../../../bridge'
import { isRecord, isText } from '../../ipc/read'
import { refuse } from '../../ipc/registry'

const shorterThan = (most: number) => (value: unknown) => isText(value) && value.length <= most
const oneOf =
  (...values: unknown[]) =>
  (value: unknown) =>
    values.includes(value)

const BAD_TEXT = '问题上下文字段过长或格式无效'

/** The fields in the order of the report, each with its check and its error text. */
const FIELDS: [keyof ProblemContext, (value: unknown) => boolean, string][] = [
  ['role', oneOf('host', 'participant', 'unknown'), '房间角色无效'],
  ['sharedTestId', (id) => isText(id) && /^[\w-]{1,64}$/.test(id), '双端测试编号无效'],
  ['gameName', shorterThan(128), BAD_TEXT],
  ['gameVersion', shorterThan(64), BAD_TEXT],
  ['steps', shorterThan(2000), BAD_TEXT],
  ['timezone', shorterThan(80), BAD_TEXT],
  ['discoveryMethod', oneOf('lan_list', 'direct_ip', 'invite', 'other', 'unknown'), '搜索方式无效'],
  ['occurredAt', (at) => shorterThan(40)(at) && !Number.isNaN(Date.parse(String(at))), '故障时间无效'],
  ['relatedSoftware', oneOf(true, false), '软件线索选项无效'],
]

/** Checks what the user says about the problem. Refuses with the error text of the first field that is wrong. */
export function validateProblemContext(value: unknown = {}): ProblemContext {
  if (!isRecord(value)) return refuse('问题上下文无效')
  const problem: ProblemContext = {}
  for (const [field, isValid, sentence] of FIELDS) {
    if (value[field] === undefined) continue
    if (!isValid(value[field])) refuse(sentence)
    Object.assign(problem, { [field]: value[field] })
  }
  if (problem.occurredAt !== undefined) problem.occurredAt = new Date(problem.occurredAt).toISOString()
  return problem
}
