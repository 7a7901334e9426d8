/*
 * Checks that `timeLimit` still ends a wait when only a combined signal refers to it.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { expect, test } from 'vitest'
import { timeLimit } from './timeLimit.ts'
import { whileWanted } from './whileWanted.ts'

test('a wait ends in time also when garbage is collected meanwhile', async () => {
  const user = new AbortController()
  const work = new Promise<never>(() => {})
  const ended = whileWanted(work, AbortSignal.any([user.signal, timeLimit(500)]))
  ended.catch(() => {})
  await wait(100)
  // The flag reaches only contexts created after it, so `gc` is taken from a new one.
  setFlagsFromString('--expose-gc')
  runInNewContext('gc')()
  await expect(ended).rejects.toThrow('timeout')
})
