/*
 * Makes one pass over the waiting runs and starts those that have a place. Each run is prepared
 * against circumstances read once, then needs a lease, for a supervised retry also the consent of
 * recovery, and a begun turn. The turn itself isn't awaited, so the pass can go on to the next run
 * while it works.
 */
import type { CapacityLease } from '../../runtime/registry/AiCapacityArbiter.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import { isLocalOnlyContinuation } from '../../shared/records/routines.ts'
import { isAskedFor } from '../../shared/routines/occurrenceAdmission.ts'
import { beginTurn } from './beginTurn.ts'
import { prepareRun } from './prepareRun.ts'
import { runTurn } from './runTurn.ts'
import { type Scheduling, saveChange } from './Scheduling.ts'
import { isSetupCollection, mayRunBeside } from './sideBySide.ts'
import { Turn } from './Turn.ts'
import { tellOfRun } from './tellOfRun.ts'
import { waitingRuns } from './waitingRuns.ts'
import { type Circumstances, readCircumstances, runsBesideUser } from './waits.ts'

/** Goes through the waiting runs in their order, until one runs that the next can't run beside. */
export async function startWaitingRuns(scheduling: Scheduling) {
  const { workspaceId, store, queue, faults, turns } = scheduling
  const runs = waitingRuns(await store.activeOccurrences(workspaceId), scheduling)
  if (!runs.length) return
  const circumstances = await readCircumstances(scheduling)
  let isBusy = false
  for (const waiting of runs) {
    if (isBusy && !saysWhatIsMissing(waiting)) continue
    // What comes in between may concern every run that is still to come.
    if (await queue.letRequestsIn()) return queue.requestPass()
    // Checked for each run, since the mode can change while the pass awaits something.
    if (scheduling.mode !== 'working') return
    const run = await faults.apart(`run:${waiting.occurrenceId}`, async () => {
      const ready = await prepareRun(scheduling, waiting, circumstances)
      if (ready && !isBusy && mayRunBeside(ready, turns)) {
        await start(scheduling, ready, circumstances)
      }
      return ready
    })
    // A setup collection that found no place doesn't end the search. With mail being read, a
    // second mail collection is refused, yet a calendar collection of the same journey further
    // down may still start.
    if (run && !mayRunBeside(run, turns) && !isSetupCollection(run)) isBusy = true
  }
}

/** It would say so as long as another run lasts, although the network or the AI is back. */
function saysWhatIsMissing({ state, dispatch }: RoutineOccurrence) {
  return state === 'waiting-for-network' || dispatch?.dependencyWait !== undefined
}

const noPlace = { state: 'waiting-for-capacity', message: 'Waiting for AI capacity.' } as const

async function start(scheduling: Scheduling, run: RoutineOccurrence, circumstances: Circumstances) {
  const { admit, recovery } = scheduling
  const turn = new Turn(run)
  const giveWay = () => turn.stop('foreground-requested')
  let lease: CapacityLease | null = null
  try {
    lease = isLocalOnlyContinuation(run)
      ? { release() {} }
      : await admit(run, isAskedFor(run) ? undefined : giveWay)
  } finally {
    // Also when the AI can't even be asked.
    if (!lease) await saveChange(scheduling, run, { ...run, ...noPlace })
  }
  if (!lease) return
  tellOfRun(run, 'routine.scheduler', { outcome: 'ready' })
  let hasBegun = false
  try {
    // If recovery refuses the claim, no turn begins and the lease goes back below.
    const isClaimed = !run.retry?.supervision || (await recovery.start(run))
    hasBegun = isClaimed && (await beginTurn(scheduling, turn, runsBesideUser(run, circumstances)))
  } finally {
    // The lease has one owner at a time: this function until the turn has begun, runTurn from then
    // on. A claim or a beginning that throws also passes here, so the place isn't lost.
    if (!hasBegun) lease.release()
  }
  // Not awaited, for that would hold the pass as long as the turn lasts. The promise is kept on
  // the turn for whoever has to wait for its end.
  if (hasBegun) turn.ended = runTurn(scheduling, turn, lease)
}
