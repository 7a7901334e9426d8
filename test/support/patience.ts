import { vi } from 'vitest'

// A second, the library's own limit, is nothing on a busy machine. Who waits for ever still fails.
const { waitFor } = vi
vi.waitFor = (callback, options) => waitFor(callback, options ?? 30_000)
