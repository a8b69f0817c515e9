import { app } from './app'
import { desktop } from './desktop'

export interface DesktopCall {
  id: number
  name: keyof typeof desktop
  args: unknown[]
}

export interface DesktopReply {
  id: number
  result?: unknown
  error?: string
}

/** Runs the launcher's calls of `desktop` in this process. Ends the client when the launcher is gone. */
export function serveDesktop() {
  if (!process.send) return
  process.on('message', async ({ id, name, args }: DesktopCall) => {
    const reply = (answer: Omit<DesktopReply, 'id'>) => process.connected && process.send!({ id, ...answer })
    try {
      const run = desktop[name] as (...args: unknown[]) => unknown
      reply({ result: await run(...args) })
    } catch (error) {
      reply({ error: error instanceof Error ? error.message : String(error) })
    }
  })
  process.on('disconnect', () => app.exit())
  process.channel?.unref()
}
