import { vi } from 'vitest'

// `vi.waitFor` waits only one second, but a busy machine may need longer to load a module. Vitest has no such setting.
const { waitFor } = vi
vi.waitFor = (check, options) =>
  waitFor(check, typeof options === 'number' ? options : { timeout: 10_000, ...options })
