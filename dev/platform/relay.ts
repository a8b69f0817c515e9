import { createSocket } from 'node:dgram'
import { once } from 'node:events'
import { createServer, type AddressInfo, type Socket } from 'node:net'
import { setTimeout } from 'node:timers/promises'

/** "VSLP" */
const MAGIC = 0x56534c50

export type Relay = Awaited<ReturnType<typeof startRelay>>

/**
 * A relay as far as a client can probe it without a net core: on one port it takes TCP connections and echoes the
 * datagrams of its protocol.
 */
export async function startRelay() {
  const trouble = {
    /** So many of the next datagrams get no answer. */
    drop: 0,
    delayMs: 0,
  }
  const connections = new Set<Socket>()
  const tcp = createServer((socket) => {
    connections.add(socket)
    socket.on('error', () => {}).on('close', () => connections.delete(socket))
  })
  await once(tcp.listen(0, '127.0.0.1'), 'listening')
  const { port } = tcp.address() as AddressInfo

  let isStopped = false
  const udp = createSocket('udp4')
  udp.on('message', async (datagram, sender) => {
    if (datagram.length !== 16 || datagram.readUInt32BE(0) !== MAGIC || datagram.readBigUInt64BE(8) !== 0n)
      return
    if (trouble.drop > 0) return void trouble.drop--
    if (trouble.delayMs > 0) await setTimeout(trouble.delayMs, undefined, { ref: false })
    if (!isStopped) udp.send(datagram.subarray(0, 8), sender.port, sender.address)
  })
  udp.bind(port, '127.0.0.1')
  await once(udp, 'listening')

  return {
    address: `127.0.0.1:${port}`,
    trouble,
    stop() {
      isStopped = true
      udp.close()
      tcp.close()
      for (const socket of connections) socket.destroy()
    },
  }
}
