import { afterAll, beforeAll } from 'vitest'
import { buildApplication } from './buildApplication.ts'

/** The application for all tests of a file: it is built before the first, and removed after the last. */
export function builtApplication() {
  const built = { program: '', remove() {} }
  beforeAll(async () => {
    Object.assign(built, await buildApplication())
  })
  afterAll(() => built.remove())
  return built
}
