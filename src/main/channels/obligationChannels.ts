/*
 * Serves the tasks of the open workspace, the suggestions waiting for review, and the state of
 * task capture. Reads go straight to the services. Changes to a task run through one helper that
 * announces the task concerned, while resolving suggestions announces that the suggestions have
 * changed. Accepted suggestions are also credited as captured tasks, before the announcement goes
 * out.
 */
import type { ObligationMutationResult } from '../../shared/records/tasks.ts'
import type { ShellState } from '../ShellState.ts'
import { announceTaskChange, suggestionsChanged } from '../workspace/announceTaskChange.ts'
import { creditCapturedTasks } from '../workspace/creditCapturedTasks.ts'
import type { RegisterChannel } from './registerChannel.ts'

export function registerObligationChannels(
  register: RegisterChannel,
  { shell }: { shell: ShellState },
) {
  const { workspace } = shell
  const open = () => {
    workspace.requireWorkspaceId()
    return workspace.require('tasks')
  }
  const tasks = () => open().service
  const suggestions = () => open().suggestions
  // Unlike `open`, this does not throw without a workspace but gives undefined, so the capture
  // channels can fall back to something else.
  const capture = () => (workspace.isOpen ? workspace.opening?.services.taskCapture : undefined)

  /** Does a change in the workspace that is open now, and announces it there. */
  const change = async (work: () => Promise<ObligationMutationResult>) => {
    // Kept before the work starts, since another workspace may be open when it ends. Without a
    // workspace the work itself throws through `open`, so the `!` below is not reached; failed
    // work announces nothing.
    const { opening } = workspace
    const result = await work()
    announceTaskChange(opening!, result.obligation.obligationId)
    return result
  }

  register('obligations.today', () => tasks().today())
  register('obligations.week', () => tasks().week())
  register('obligations.ledger', (query) => tasks().ledger(query))
  register('obligations.get', ({ obligationId }) => tasks().get(obligationId))

  register('obligations.create', (task) => change(() => tasks().create(task)))
  register('obligations.update', ({ obligationId, expectedRevision, patch }) =>
    change(() => tasks().update(obligationId, expectedRevision, patch)),
  )
  register('obligations.complete', ({ obligationId, expectedRevision }) =>
    change(() => tasks().complete(obligationId, expectedRevision)),
  )
  register('obligations.reopen', ({ obligationId, expectedRevision }) =>
    change(() => tasks().reopen(obligationId, expectedRevision)),
  )
  register('obligations.dismiss', ({ obligationId, expectedRevision }) =>
    change(() => tasks().dismiss(obligationId, expectedRevision)),
  )

  register('obligations.review.today', ({ cursor, limit }) =>
    suggestions().reviewToday(cursor, limit),
  )
  register('obligations.review.all', ({ cursor, limit }) => suggestions().reviewAll(cursor, limit))
  const resolve = async (candidateIds: string[], disposition: 'accept' | 'dismiss') => {
    const { opening } = workspace
    const rest = await suggestions().resolveCandidates(candidateIds, disposition)
    // Dismissed candidates become no tasks, so only accepting credits them.
    if (disposition === 'accept') creditCapturedTasks(opening!, candidateIds, 'review')
    announceTaskChange(opening!, suggestionsChanged)
    return rest
  }
  register('obligations.review.all.resolve', ({ candidateIds, disposition }) =>
    resolve(candidateIds, disposition),
  )
  register('obligations.review.today.resolve', async ({ candidateIds, disposition }) => {
    await resolve(candidateIds, disposition)
    // This page shows its own list, so the rest that `resolve` returns is dropped and up to 100
    // suggestions for today are read from the start.
    return suggestions().reviewToday(null, 100)
  })

  // Today and the Tasks page do the same here.
  for (const page of ['today', 'all'] as const)
    register(`obligations.review.${page}.editAccept`, ({ candidateId, patch }) =>
      change(async () => {
        const { opening } = workspace
        const result = await suggestions().editAndAcceptCandidate(candidateId, patch)
        // Part of the work given to `change`, so the credit is done before the task is announced,
        // and a failed acceptance credits nothing.
        creditCapturedTasks(opening!, [candidateId], 'review')
        return result
      }),
    )
  for (const page of ['today', 'full'] as const)
    register(`obligations.evidence.${page}`, ({ obligationId, sourceId }) =>
      tasks().evidence(obligationId, sourceId),
    )

  register('obligations.preferences.get', () => tasks().preferences())
  register('obligations.preferences.update', (chosen) => tasks().updatePreferences(chosen))

  // Falls back to the status kept by the task service when capture is not there or offers no
  // status. That fallback needs an open workspace and throws without one.
  register('obligations.capture.status', () => capture()?.status?.() ?? tasks().captureStatus())
  // Without capture there is simply no activity: the answer is an empty list, even when no
  // workspace is open.
  register('obligations.capture.activity', ({ limit }) => capture()?.activity?.(limit) ?? [])
}
