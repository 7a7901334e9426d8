/*
 * Checks two promises of the client against a stubbed bridge: equal routine questions share one
 * request until the workspace changes, and conversation queries are cancelled by their signal. The
 * tests settle the answers by hand, so that they decide what is still running at each step.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { BridgeClient } from './BridgeClient.ts'

type WorkspaceListener = (event: { type: string }) => void

const invoke = vi.fn()
let tellWorkspace: WorkspaceListener
vi.stubGlobal('window', {
  tav: {
    invoke,
    onWorkspaceEvent: (listener: WorkspaceListener) => {
      tellWorkspace = listener
    },
  },
})
// `void` matters here: `mockReset` returns the mock, and Vitest would take a returned function for
// a cleanup to call.
beforeEach(() => void invoke.mockReset())

test('parts of the window that ask for the same routines share one answer', async () => {
  const answers = [makeAnswer(), makeAnswer()]
  invoke.mockReturnValueOnce(answers[0]!.promise).mockReturnValueOnce(answers[1]!.promise)
  const first = [BridgeClient.routineOverview(), BridgeClient.routineOverview()]
  await Promise.resolve()
  // What was asked of one workspace must not answer for the next.
  tellWorkspace({ type: 'opened' })
  const second = BridgeClient.routineOverview()
  // Settled in reverse order, so the late answer of the old workspace gets its chance to reach the
  // new question.
  answers[1]!.resolve('new')
  answers[0]!.resolve('old')
  expect(await Promise.all([...first, second])).toEqual(['old', 'old', 'new'])
  // Three questions made two requests: the first two shared one.
  expect(invoke).toHaveBeenCalledTimes(2)
})

test('a query that is no longer wanted is cancelled, and only while it runs', async () => {
  const cancelled = () =>
    invoke.mock.calls
      .filter(([channel]) => channel === 'runtime.conversations.cancelQuery')
      .map(([, request]) => request.operationId)
  const query = makeAnswer()
  // Every other channel rejects, cancelling included, so the test also shows that a failed
  // cancellation does not disturb the query.
  invoke.mockImplementation((channel) =>
    channel === 'runtime.conversations.list' ? query.promise : Promise.reject(new Error('Gone')),
  )

  const running = new AbortController()
  const list = BridgeClient.listConversations({}, running.signal)
  // The request goes out before `listConversations` first awaits, so its id can be read at once.
  const { operationId } = invoke.mock.calls[0]![1]
  running.abort()
  expect(cancelled()).toEqual([operationId])

  // With a signal that is already aborted the query is still sent, and the cancellation follows
  // it. That is why the list request is second to last.
  const late = BridgeClient.listConversations({}, AbortSignal.abort())
  expect(cancelled()).toHaveLength(2)
  expect(invoke.mock.calls.at(-2)![0]).toBe('runtime.conversations.list')

  query.resolve('done')
  expect(await Promise.all([list, late])).toEqual(['done', 'done'])
  // Once the query has ended its abort listener is gone, so the count stays at 2.
  const ended = new AbortController()
  await BridgeClient.listConversations({}, ended.signal)
  ended.abort()
  expect(cancelled()).toHaveLength(2)
})

/**
 * The promise runs its executor at once, so `resolve` is set before it is returned, which the `!`
 * tells the compiler.
 */
function makeAnswer() {
  let resolve!: (value: unknown) => void
  const promise = new Promise((settle) => {
    resolve = settle
  })
  return { promise, resolve }
}
