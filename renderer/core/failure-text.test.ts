/*
 * The tests settle which part of a failure's text a user gets to read, and that the console
 * receives the whole failure whenever the text was cut or replaced. The last test turns on
 * `diagnosticsVisible`, which shows the full text instead. As that switch is shared state, it is
 * turned off after every test.
 */
import { ApiError } from '@vostrala/api/error'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { diagnosticsVisible } from './diagnostics-mode'
import { failureText } from './failure-text'
import { fieldFailureText } from './reason-text'

const log = vi.spyOn(console, 'warn')
// Keeps the console quiet and clears the calls, since each row compares the complete list of them.
beforeEach(() => void log.mockReset().mockReturnValue())
afterEach(() => void (diagnosticsVisible.value = false))

/**
 * Chinese characters alone must not make a text readable for users: here they are only part of a
 * path.
 */
const path = "EACCES: permission denied, open 'C:\\Users\\张三\\a.json'"

test.each([
  ['the server’s own words', new ApiError(409, { error: { message: 'Steam: 尚未绑定' } }), 'Steam: 尚未绑定'],
  ['the server’s faults', new ApiError(400, { error: { message: 'invalid cursor' } }), '操作失败'],
  ['our own', new Error('PowerShell 执行超时，10:30 后再试'), 'PowerShell 执行超时，10:30 后再试'],
  ['the browser’s', new DOMException('Permission denied', 'NotAllowedError'), '操作失败'],
  ['a path with a Chinese name', new Error(path), '操作失败'],
  ['a Chinese beginning', new Error(`读取失败：${path}`), '读取失败'],
  ['a reason in brackets', new Error('下载失败（fetch failed），请重试'), '下载失败，请重试'],
  ['a text from elsewhere', '更新失败：ENOSPC', '更新失败'],
  ['no error at all', undefined, '操作失败'],
])('of %s the user reads what is meant for them, and the log has all', (_whose, failure, text) => {
  expect(failureText(failure, '操作失败')).toBe(text)
  // Without a failure there is nothing to log, although the fallback is shown.
  const isShortened = failure && text !== (failure instanceof Error ? failure.message : failure)
  expect(log.mock.calls).toEqual(isShortened ? [['[failure]', failure]] : [])
})

const refused = (fields: Record<string, string>) =>
  new ApiError(400, { error: { message: '参数错误', fields } })

test.each([
  ['a word on it', { nickname: '这个名字有人用了' }, 'nickname', '这个名字有人用了'],
  ['an English one', { nickname: 'too short' }, 'nickname', '参数错误'],
  ['a word on another', { phone: '号码不对' }, 'nickname', '参数错误'],
  [
    'words on any, one for the user',
    { code: 'invalid', club: '请先选择俱乐部' },
    undefined,
    '请先选择俱乐部',
  ],
])('of a form’s field, with %s, the user reads %s', (_case, fields, field, text) => {
  // An English word on the field yields to the message of the whole reply, not to the fallback
  // `保存失败`.
  expect(fieldFailureText(refused(fields), '保存失败', field)).toBe(text)
})

test('who helps others reads the whole', () => {
  diagnosticsVisible.value = true
  expect(failureText(new Error(path), '操作失败')).toBe(path)
  expect(fieldFailureText(refused({ nickname: 'too short' }), '保存失败', 'nickname')).toBe('too short')
})
