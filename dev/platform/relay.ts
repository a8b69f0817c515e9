import { createSocket, type Socket as DatagramSocket } from 'node:dgram'
import { once } from 'node:events'
import { createServer, type AddressInfo, type Server, type Socket } from 'node:net'
import { setTimeout } from 'node:timers/promises'

/** "VSLP" */
const MAGIC = 0x56534c50

/** Opens the same port for TCP and UDP. Tries another one if the system's choice is already in use for UDP. */
async function shareOnePort(tcp: Server): Promise<DatagramSocket> {
  for (;;) {
    await once(tcp.listen(0, '127.0.0.1'), 'listening')
    const udp = createSocket('udp4')
    try {
      await once(udp.bind((tcp.address() as AddressInfo).port, '127.0.0.1'), 'listening')
      return udp
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EADDRINUSE') throw error
      udp.close()
      await once(tcp.close(), 'close')
    }
  }
}

export type Relay = Awaited<ReturnType<typeof startRelay>>

/**
 * Starts a relay that only answers probes, without a net core. On one port, it accepts TCP connections and echoes the
 * datagrams of its protocol.
 */
export async function startRelay() {
  const trouble = {
    /** How many of the next datagrams get no answer. */
    drop: 0,
    delayMs: 0,
  }
  const connections = new Set<Socket>()
  const tcp = createServer((socket) => {
    connections.add(socket)
    socket.on('error', () => {}).on('close', () => connections.delete(socket))
  })
  const udp = await shareOnePort(tcp)

  let isStopped = false
  udp.on('message', async (datagram, sender) => {
    if (datagram.length !== 16 || datagram.readUInt32BE(0) !== MAGIC || datagram.readBigUInt64BE(8) !== 0n)
      return
    if (trouble.drop > 0) return void trouble.drop--
    if (trouble.delayMs > 0) await setTimeout(trouble.delayMs, undefined, { ref: false })
    if (!isStopped) udp.send(datagram.subarray(0, 8), sender.port, sender.address)
  })

  return {
    address: `127.0.0.1:${udp.address().port}`,
    trouble,
    stop() {
      isStopped = true
      udp.close()
      tcp.close()
      for (const socket of connections) socket.destroy()
    },
  }
}
