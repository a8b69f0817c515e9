import type { RendererErrorReport } from '@vostrala/obs'
import type { IpcRegistry } from '../ipc/registry'
import type { MainErrors } from './main-reporter'
import { sanitizeRendererReport } from './renderer-report'

export function serveErrorReports(
  registry: Pick<IpcRegistry, 'handle'>,
  { captureMainError }: Pick<MainErrors, 'captureMainError'>,
) {
  registry.handle('app:report-error', {
    from: 'anyone',
    read: (payload) => [payload as RendererErrorReport],
    run: ([payload]) => {
      const report = sanitizeRendererReport(payload)
      if (report) captureMainError(report)
    },
  })
}
