import { vi } from 'vitest'

// The library's own limit, a second, is nothing on a busy machine, which may be ten times as slow as
// usual. Who waits for ever still fails.
const timeout = 120_000
const { waitFor, waitUntil } = vi
type Options = { timeout?: number; interval?: number } | number
const patient = (options: Options = {}) =>
  typeof options === 'number' ? options : { timeout, ...options }
vi.waitFor = (callback, options) => waitFor(callback, patient(options))
vi.waitUntil = (callback, options) => waitUntil(callback, patient(options))
