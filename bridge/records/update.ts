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
  /** The error is what the platform said, in words for the user. */
  isRefusal?: boolean
}
