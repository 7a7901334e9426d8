/*
 * Turns the step receipts of a run into settlements, in passes that share one set of source runs.
 * Verified receipts go first, then the others, then the copies made for a supervised retry, and
 * last the earlier proofs behind each verified receipt. Each pass hands its own version of the run
 * to settlementsFromOccurrence and saves what comes back.
 */
import { ProductError } from '../../shared/errors/ProductError.ts'
import { verifyCheckpointProof } from '../../shared/node/supervision/checkpointProofs.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { RoutineIssue } from '../../shared/records/routineOverview.ts'
import type { StepReceipt } from '../../shared/records/routineProgress.ts'
import { hasResults } from '../../shared/routines/IssueEntries.ts'
import type { RoutineDatabase } from '../database/RoutineDatabase.ts'
import { readReceiptProof } from '../proofs/receiptProof.ts'
import { linkedWorks } from '../work/linkedWorks.ts'
import { retrySettlementSources } from './retrySettlementSources.ts'
import { persistSettlements } from './settlements.ts'
import { settlementsFromOccurrence } from './settlementsFromOccurrence.ts'

/** Saves what a run that is about to be saved has done of the things that issues complain of. */
export function settleFromRun(
  database: RoutineDatabase,
  run: RoutineOccurrence,
  issues: RoutineIssue[],
) {
  if (!issues.length || !hasResults(run.state)) return
  // Only runs still marked hot and not excluded serve as sources.
  const sources = database
    .readRuns(issues.map(({ occurrenceId }) => occurrenceId))
    .filter(({ row }) => row.hot === 1 && row.excluded === 0)
    .map((source) => source.run)
  const settle = (
    results: RoutineOccurrence,
    { isVerified = true, discovery = true }: { isVerified?: boolean; discovery?: boolean } = {},
  ) => {
    const settlements = settlementsFromOccurrence(issues, sources, results, { discovery })
    // The run is passed on as manual only in passes that count as verified, which is why the
    // unverified receipts get a pass of their own.
    const isManual = isVerified && run.trigger === 'manual'
    persistSettlements(database, settlements, issues, isManual ? run : undefined)
  }

  const verified = run.stepReceipts.filter(isVerifiedStep)
  settle({ ...run, stepReceipts: verified })
  settle(
    { ...run, stepReceipts: run.stepReceipts.filter((receipt) => !isVerifiedStep(receipt)) },
    { isVerified: false },
  )
  // The linked works are read only for a supervised retry; for any other run the list stays empty
  // and no copies are made.
  const works = run.retry?.supervision
    ? linkedWorks(database, run.workspaceId, run.occurrenceId)
    : []
  for (const source of retrySettlementSources(run, works, issues)) settle(source)
  for (const receipt of verified) {
    for (const proven of provenReceipts(database, run, receipt)) {
      // Each earlier proof stands alone as the run's only receipt, with discovery off.
      settle({ ...run, stepReceipts: [proven] }, { discovery: false })
    }
  }
}

function isVerifiedStep({ verification }: StepReceipt) {
  return verification?.status === 'verified'
}

/** What the earlier dispatches of a verified step have done, the latest first. */
function* provenReceipts(
  database: RoutineDatabase,
  { workspaceId }: RoutineOccurrence,
  { priorProof, verification, stepId }: StepReceipt,
) {
  if (!priorProof || !verification) return
  const work = database.supervision.read('work', verification.workId)
  // The work must still have the workspace and generation the receipt was verified under. A
  // missing work fails this too, and the error ends the whole settling.
  if (work?.workspaceId !== workspaceId || work.generation !== verification.generation) {
    throw new ProductError('cancelled', 'Checkpoint verification admission changed.')
  }
  let reference: StepReceipt['priorProof'] = priorProof
  // Follows the chain backwards: a receipt pointing to proof B, whose own receipt points to proof
  // A, yields B, then A, and stops where no prior proof is named.
  while (reference) {
    const proof = readReceiptProof(database, reference.id)
    const receipt: StepReceipt = verifyCheckpointProof(proof, reference, work, stepId)
    // The earlier receipt takes on the verification of the current one, while its targets and
    // prior proof stay its own.
    yield { ...receipt, verification }
    reference = receipt.priorProof
  }
}
