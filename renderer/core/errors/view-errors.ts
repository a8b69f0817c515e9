import { isAbort } from '@vostrala/obs'
import type { ComponentPublicInstance } from 'vue'
import { addAbortBreadcrumb } from './events'
import { captureException } from './report'

/** The application's handler for errors that views throw. */
export function viewErrorHandler(error: unknown, _view: ComponentPublicInstance | null, info: string) {
  if (isAbort(error)) return addAbortBreadcrumb('vue.abort', error)
  captureException(error, `renderer:vue:${info}`)
  // Vue itself prints errors only if the application has no handler.
  console.error(error)
}
