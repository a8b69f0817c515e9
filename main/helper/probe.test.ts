import { afterEach, expect, test } from 'vitest'
import { startHelper, type DevHelper } from '../../dev/helper'
import { probeHelper } from './probe'

let helper: DevHelper | undefined
afterEach(() => helper?.stop())

const expected = { version: '1.0.0', platform: process.platform }
const addressOf = ({ env }: DevHelper) => ({
  endpoint: env.VSL_DEV_HELPER_ENDPOINT!,
  token: env.VSL_DEV_HELPER_TOKEN,
})

test.each<[string, (script: DevHelper['script']) => void, object]>([
  ['the right one', () => {}, { status: 'available', reason: 'hello_verified', version: '1.0.0' }],
  [
    'another build',
    ({ hello }) => (hello.build = '0.9.0'),
    { status: 'unavailable', reason: 'build_mismatch', version: '0.9.0', missing_method_count: 0 },
  ],
  [
    'another protocol',
    ({ hello }) => (hello.version = 2),
    { status: 'unavailable', reason: 'protocol_mismatch', protocol_version: 2 },
  ],
  [
    'one that lacks a method',
    ({ hello }) => (hello.methods = hello.methods.filter((method) => method !== 'NettestProbe')),
    { status: 'unavailable', reason: 'methods_missing', missing_methods: ['NettestProbe'] },
  ],
  [
    'one that says nonsense',
    ({ hello }) => (hello.methods = 'all' as never),
    { status: 'unavailable', reason: 'malformed_hello' },
  ],
  [
    'one that names no build',
    ({ hello }) => (hello.build = undefined as never),
    { status: 'unavailable', reason: 'malformed_hello' },
  ],
  [
    'one of another system',
    ({ hello }) => (hello.platform = 'plan9'),
    { status: 'unavailable', reason: 'platform_mismatch' },
  ],
  ['one that refuses', (script) => script.fail('Hello', { error: '不' }), { reason: 'probe_failed' }],
])('tells %s', async (_case, prepare, record) => {
  helper = await startHelper({ build: '1.0.0' })
  prepare(helper.script)
  await expect(probeHelper(addressOf(helper), expected, 60_000)).resolves.toMatchObject(record)
})

test('gives up on one that never answers', async () => {
  helper = await startHelper()
  helper.script.fail('Hello', 'hang')
  await expect(probeHelper(addressOf(helper), expected, 20)).resolves.toMatchObject({
    status: 'unknown',
    reason: 'probe_timeout',
    budget_ms: 20,
  })
})

test('tells that there is none', async () => {
  await expect(probeHelper({ endpoint: '/nowhere/helper.sock' }, expected)).resolves.toMatchObject({
    status: 'unavailable',
    reason: 'endpoint_missing',
    error_code: 'ENOENT',
  })
})
