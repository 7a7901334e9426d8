/*
 * Drives the recovery with a clock set by hand and a list of steps, so that the tests can read the
 * order of questions and reloads without a real window or a real minute passing.
 */
import { expect, test } from 'vitest'
import { RendererCrashRecovery } from './RendererCrashRecovery.ts'

function makeRecovery() {
  const state = { now: 0, available: true, steps: [] as string[], answer: Promise.resolve() }
  const recovery = new RendererCrashRecovery({
    available: () => state.available,
    now: () => state.now,
    reload: async () => void state.steps.push('reload'),
    prompt: () => {
      state.steps.push('prompt')
      return state.answer
    },
  })
  const crashAt = (seconds: number, reason: 'crashed' | 'clean-exit' = 'crashed') => {
    state.now = seconds * 1000
    return recovery.recover({ reason, exitCode: 5 })
  }
  return { state, crashAt }
}

test('reloads at once, and asks from the third crash within a minute', async () => {
  const { state, crashAt } = makeRecovery()
  // At 61 s the crash at 0 s is more than 60 s old and drops out, which leaves two. At 62 s those
  // of 30, 61 and 62 s make three, so the question comes before the reload.
  for (const second of [0, 30, 61, 62]) await crashAt(second)
  expect(state.steps).toEqual(['reload', 'reload', 'reload', 'prompt', 'reload'])
  await crashAt(200, 'clean-exit')
  expect(state.steps).toHaveLength(5)
})

test('a crash during the question joins it, and quitting ends the recovery', async () => {
  const { state, crashAt } = makeRecovery()
  await crashAt(1)
  await crashAt(2)
  let dismiss = () => {}
  state.answer = new Promise((resolve) => {
    dismiss = resolve
  })
  const recoveries = [crashAt(3), crashAt(4)]
  // The recovery asks only after a setImmediate, so this pause lets the question open before the
  // window goes away.
  await new Promise((resolve) => setTimeout(resolve, 5))
  state.available = false
  dismiss()
  await Promise.all(recoveries)
  await crashAt(5)
  expect(state.steps).toEqual(['reload', 'reload', 'prompt'])
})
