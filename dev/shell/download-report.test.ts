import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, test } from 'vitest'
import { runProcess } from '../../main/system/process-runner'

function download(url: string) {
  const report = new URL('download-report.mjs', import.meta.url).href
  const script = `fetch(process.argv[1]).then((reply) => reply.text()).then((text) => console.log(text.length))`
  return runProcess(process.execPath, ['--import', report, '-e', script, url], { timeout: 60_000 })
}

test('a download shows how far it is and arrives whole, or says why not', async () => {
  const server = createServer((request, reply) => {
    reply.setHeader('content-length', 2 ** 21)
    if (request.url!.endsWith('?cut')) reply.write('half', () => reply.destroy())
    else reply.end(Buffer.alloc(2 ** 21))
  }).listen(0, '127.0.0.1')
  await once(server, 'listening')
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/shell.zip`
  const { stdout } = await download(url)
  const cut = await download(`${url}?cut`)
  await once(server.close(), 'close')
  expect(stdout).toMatch(/ 50% of 2 MB\n.* 100% of 2 MB\n2097152\n$/s)
  expect(cut).toMatchObject({
    error: { code: 1 },
    stderr: expect.stringMatching(/broke off: (?!terminated)/),
  })
  expect((await download(url)).stderr).toMatch(/can't be reached: connect ECONNREFUSED/)
})
