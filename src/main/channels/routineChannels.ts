/*
 * Answers the window's requests about routines: their overview, queue, runs, history and storage.
 * Handlers reach the scheduler, store, gates and changes through `routines()`, which checks for a
 * workspace and looks the service up anew on each call, since handlers outlive the workspace they
 * first served. The overview takes another path: it needs the real routines service of the opening
 * and gathers its parts side by side, with the count of decisions as the one part that may be
 * missing.
 */
import { CoalescedReader, WorkRefreshError } from '../../shared/CoalescedReader.ts'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { RoutineOverview } from '../../shared/records/routineOverview.ts'
import { BuiltInRoutines } from '../../shared/routines/BuiltInRoutines.ts'
import { groupIssuesByIncident } from '../../shared/routines/issueAttention.ts'
import type { ShellState } from '../ShellState.ts'
import { followRoutineSwitch } from '../workspace/linkedInWork.ts'
import { noRoutines } from '../workspace/noRoutines.ts'
import { readRoutinePolicy } from '../workspace/readRoutinePolicy.ts'
import type { WorkspaceOpening } from '../workspace/WorkspaceOpening.ts'
import { readReadyDecisions, registerDecisionChannels } from './decisionChannels.ts'
import type { RegisterChannel } from './registerChannel.ts'

export function registerRoutineChannels(
  register: RegisterChannel,
  { shell }: { shell: ShellState },
) {
  const { workspace } = shell
  // The check comes first, so without a workspace the request fails; `noRoutines()` steps in only
  // for a workspace whose routines service isn't there.
  const routines = () => {
    workspace.requireWorkspaceId()
    return workspace.opening?.services.routines ?? noRoutines()
  }
  const scheduler = () => routines().scheduler
  const store = () => routines().client.store

  register('routines.overview', () => {
    // Called for its check alone, before `opening!` is relied on.
    routines()
    return readOverview(workspace.opening!)
  })
  register('routines.queue', () => scheduler().queue())
  register('routines.preference.update', async ({ routineId, ...patch }) => {
    routines()
    // Awaited before the preference is written: if this fails, the preference stays as it was.
    await followRoutineSwitch(workspace.opening!, routineId, patch.enabled)
    return scheduler().updatePreference(routineId, patch)
  })
  register('routines.runNow', ({ routineId, targetIds, rebuild }) =>
    scheduler().runNow(routineId, targetIds, rebuild),
  )
  register('routines.retry', ({ occurrenceId, stepId }) => scheduler().retry(occurrenceId, stepId))
  register('routines.cancel', async ({ occurrenceId }) => ({
    cancelled: await scheduler().cancel(occurrenceId),
  }))
  register('routines.tracking.reset', async () => {
    // Both come from one lookup, so after the wait the scheduler still belongs to the same
    // workspace as the gates.
    const { gates, scheduler } = routines()
    await gates.replaceUnreadable()
    return scheduler.resetTracking()
  })

  register('routines.occurrence', ({ occurrenceId }) => store().occurrence(occurrenceId))
  register('routines.issue.dismiss', async (dismissal) => {
    await store().dismissIssue(workspace.requireWorkspaceId(), dismissal)
    return { dismissed: true }
  })
  register('routines.history', (query) => store().history(workspace.requireWorkspaceId(), query))
  register('routines.history.inspect', (query) => routines().changes.page(query))
  register('routines.history.undo', async ({ token }) => {
    await routines().changes.undo(token)
    return { undone: true }
  })
  register('routines.history.clear', () => store().clearHistory(workspace.requireWorkspaceId()))

  register('routines.storage.status', () => routines().gates.read())
  register('routines.storage.recheck', async () => {
    const { gates, scheduler } = routines()
    const status = await gates.recheck()
    // In any other state the status is only reported and no pass is asked for.
    if (status.state === 'ready') scheduler.requestPass()
    return status
  })

  registerDecisionChannels(register, shell)
}

/** Recommendations rest on documents, whose disk may be slow: the routines are shown without them then. */
const decisionReads = new CoalescedReader(4_000)

async function readOverview(opening: WorkspaceOpening): Promise<RoutineOverview> {
  const { client, scheduler } = opening.require('routines')
  const { workspaceId } = opening.manifest
  // Started before the other reads, so that it runs beside them. Its failure is turned into null
  // right here, so it can't go unhandled if one of the others fails first.
  const readCount = decisionReads
    .read(workspaceId, () => readReadyDecisions(opening))
    .then(
      ({ length }) => length,
      (failure) => {
        // The rest can be shown without it.
        const isLate = failure instanceof WorkRefreshError
        // A late answer and one cut off by the closing workspace are expected, so neither is
        // recorded.
        if (!isLate && !opening.signal.aborted) diagnostics.capture('storage.failed', failure)
        return null
      },
    )
  const [preferences, nextOccurrences, active, latestResults, issues, policy] = await Promise.all([
    scheduler.preferences(),
    scheduler.nextOccurrences(),
    client.store.activeOccurrences(workspaceId),
    client.store.latestResults(),
    client.store.issues(workspaceId),
    readRoutinePolicy(opening),
  ])
  const decisionCount = await readCount
  // Checked after the last wait, so that figures of a workspace left meanwhile aren't shown.
  if (opening.signal.aborted) throw new ProductError('cancelled', 'The workspace changed.')
  // With a count of null the window gets 0 pending decisions and `decisionsUnavailable` true; with
  // an empty list it gets 0 and false.
  return {
    definitions: [...BuiltInRoutines],
    preferences,
    nextOccurrences,
    active,
    latestResults,
    issues,
    attentionCount: groupIssuesByIncident(issues).length,
    pendingDecisionCount: decisionCount ?? 0,
    decisionsUnavailable: decisionCount === null,
    blockedDecisionCount: 0,
    globallyPaused: policy.globalPaused,
    maintenancePaused: policy.memoryMaintenance.paused,
  }
}
