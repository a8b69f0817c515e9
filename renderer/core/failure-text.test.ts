import { ApiError } from '@vostrala/api/error'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { diagnosticsVisible } from './diagnostics-mode'
import { failureText } from './failure-text'

const log = vi.spyOn(console, 'warn')
beforeEach(() => void log.mockReset().mockReturnValue())
afterEach(() => void (diagnosticsVisible.value = false))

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
  const isShortened = failure && text !== (failure instanceof Error ? failure.message : failure)
  expect(log.mock.calls).toEqual(isShortened ? [['[failure]', failure]] : [])
})

test('who helps others reads the whole', () => {
  diagnosticsVisible.value = true
  expect(failureText(new Error(path), '操作失败')).toBe(path)
})
