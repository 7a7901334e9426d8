/*
 * Checks that the shared facade runs work unchanged until a target can hash, then nests account
 * and run contexts. The target is module state that nothing here resets, so the calls before
 * `install` must come first.
 */
import { expect, test } from 'vitest'
import type { DiagnosticContext } from '../records/diagnostics.ts'
import { diagnostics } from './DiagnosticsFacade.ts'

test('works as plain calls without a log, and joins the events of a run once there is one', () => {
  diagnostics.emit('runtime.run', {})
  const readContext = () => diagnostics.context()
  expect(diagnostics.withRun('run-1', readContext)).toEqual({})

  let current: DiagnosticContext = { operationId: 'outer' }
  let isReady = false
  diagnostics.install({
    emit() {},
    capture() {},
    context: () => current,
    hash: (identifier) => (isReady ? `hash of ${identifier}` : undefined),
    withContext(context, work) {
      const outer = current
      current = { ...outer, ...context }
      try {
        return work()
      } finally {
        current = outer
      }
    },
  })
  // The target is in place, but its hash still gives undefined, so `withRun` adds no operation and
  // the outer context shows through.
  expect(diagnostics.withRun('run-1', readContext)).toEqual({ operationId: 'outer' })

  isReady = true
  const context = diagnostics.withAccount('me', () => diagnostics.withRun('run-1', readContext))
  expect(context).toEqual({
    operationId: expect.stringMatching(/^[\da-f-]{36}$/),
    parentOperationId: 'outer',
    accountHash: 'hash of me',
    runHash: 'hash of run-1',
  })
})
