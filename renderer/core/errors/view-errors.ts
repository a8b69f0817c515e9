import { isAbort } from '@vostrala/obs'
import type { ComponentPublicInstance } from 'vue'
import { addAbortBreadcrumb } from './events'
import { captureException } from './report'

/** The application's error handler for whatever views throw. */
export function viewErrorHandler(error: unknown, _view: ComponentPublicInstance | null, info: string) {
  if (isAbort(error)) return addAbortBreadcrumb('vue.abort', error)
  captureException(error, `renderer:vue:${info}`)
  // With a handler in place the view layer itself prints nothing.
  console.error(error)
}
