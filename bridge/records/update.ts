export interface UpdateState {
  status:
    | 'idle'
    | 'unsupported'
    | 'checking'
    | 'available'
    | 'not-available'
    | 'downloading'
    | 'downloaded'
    | 'error'
  version: string | null
  percent: number
  transferred: number
  total: number
  bytesPerSecond: number
  error: string | null
  /** True if `error` is the platform's own sentence, which the user can read as it is. */
  isRefusal?: boolean
}
