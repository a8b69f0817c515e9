import { vi } from 'vitest'

// Vitest has no setting for how long `vi.waitFor` waits: one second, which a busy machine takes to load a module.
const { waitFor } = vi
vi.waitFor = (check, options) =>
  waitFor(check, typeof options === 'number' ? options : { timeout: 10_000, ...options })
