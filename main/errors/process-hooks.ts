import type { MainErrors } from './main-reporter'

const consoleInterval = 1_000

/** Reports errors that nobody has caught, and keeps the process alive after them. */
export function installProcessErrorHandlers(
  target: Pick<NodeJS.Process, 'on'>,
  { captureMainError }: Pick<MainErrors, 'captureMainError'>,
) {
  let printedAt = -Infinity

  function handle(title: string, error: unknown, where: string, mechanism: string) {
    // An error that repeats in a loop must not fill the console.
    if (Date.now() - printedAt >= consoleInterval) {
      printedAt = Date.now()
      console.error(title, error)
    }
    try {
      captureMainError({ error, where, mechanism, handled: false })
    } catch {
      // An error that is thrown by a listener of `uncaughtException` would end the process.
    }
  }

  target.on('uncaughtException', (error) => handle('未捕获异常', error, 'main', 'uncaughtException'))
  target.on('unhandledRejection', (reason) =>
    handle('未处理的 Promise 拒绝', reason, 'main:promise', 'unhandledRejection'),
  )
}
