/*
 * Builds a prompt for the first threads that fit, sends it to the reasoner and sorts what comes
 * back into results and failures. Up to two more tries follow, each with a new prompt for only the
 * threads that are still pending. A failure that would come again at once ends the tries, while an
 * abort is thrown to the caller. At the end the threads that were never asked about get a failure
 * too, so that each thread of the request is in exactly one of the two maps.
 */
import { routineBatchSize } from '../../../runtime/stages/routineBatchSize.ts'
import { hasTimeForStage } from '../../../runtime/stages/stageBudgets.ts'
import { isRetryDeferred, type SourceFailure } from '../../../shared/errors/sourceFailure.ts'
import { classifySourceFailure } from '../../../shared/node/errors/classifySourceFailure.ts'
import { sha256Hex } from '../../../shared/node/sha256Hex.ts'
import type { MailThread, TriageClassification } from '../../../shared/records/emailTriage.ts'
import { waitsForReview } from '../state/recoveryItems.ts'
import type { ContextBlocks } from './contextBlocks.ts'
import type { EmailTriageReasoner, ReasoningRequest } from './EmailTriageReasoner.ts'
import { fitThreadBatch } from './fitThreadBatch.ts'
import { untrustedEvidencePreamble } from './promptBudget.ts'
import { missingJudgment, readJudgments } from './readJudgments.ts'

interface JudgingRequest extends ReasoningRequest {
  /** In the order in which to judge them. */
  threads: readonly MailThread[]
  /**
   * By thread ID; a thread without an entry is judged without context.
   */
  contexts: ReadonlyMap<string, ContextBlocks>
  /** How many at once. */
  batchLimit: number
  /** Before each try, with the number of threads that it is about. */
  onReviewing?(count: number): void
  /**
   * After a try that ran out of time, with the number of threads that it was about.
   */
  onTimeout?(count: number): void
}

interface Judged {
  results: Map<string, TriageClassification>
  /** Why the others have no judgment. */
  failures: Map<string, SourceFailure>
}

const mostTries = 3

/**
 * Asks the AI which of the threads deserve the user's attention: once for as many as a prompt can
 * hold, and again for those that the answer has forgotten.
 */
export async function judgeThreads(
  reasoner: Pick<EmailTriageReasoner, 'run'>,
  request: JudgingRequest,
): Promise<Judged> {
  const { threads, contexts, execution, signal } = request
  const contextOf = ({ threadId }: MailThread) => contexts.get(threadId) ?? { blocks: [] }
  // A limit of zero or a fraction still lets one thread through, and 2.9 counts as 2.
  const size = Math.max(1, Math.floor(request.batchLimit))
  const limit = Math.min(size, routineBatchSize(execution?.recoveryStrategy, 15))
  const batch = fitThreadBatch(threads.slice(0, limit), contextOf)
  // Places are those of the first batch and stay the same in later tries, so a thread that is
  // third there gets rank 2 if the model gives none, even when it is asked about alone.
  const placeOf = new Map(batch.threads.map(({ threadId }, place) => [threadId, place]))
  const judged: Judged = { results: new Map(), failures: new Map() }
  let pending = batch.threads
  let stopping: SourceFailure | undefined
  for (let attempt = 0; attempt < mostTries && pending.length > 0; attempt++) {
    signal?.throwIfAborted()
    // Without time for another try, pending threads keep the failure of their last one; before the
    // first try they have none and get theirs at the end.
    if (!hasTimeForStage(execution, 'classification')) break
    const isLastMissing =
      pending.length === 1 && judged.failures.get(pending[0]!.threadId)?.issue === 'missing-item'
    // The third try is only for a single thread that the answers left out. Two forgotten threads,
    // or one with an invalid judgment, are given up after the second.
    if (attempt === 2 && !isLastMissing) break
    const { context, evidence } = attempt === 0 ? batch : fitThreadBatch(pending, contextOf)
    request.onReviewing?.(pending.length)
    // Stands for each pending thread that the answer doesn't mention, unless the call itself fails
    // below.
    let failure = missingJudgment
    let answer: unknown
    try {
      // A repair has to be claimed before the model is called. As this is inside the try, a claim
      // that throws is classified like a failed call.
      if (attempt > 0) await execution?.retries.claim(repairPlan(request, context, pending))
      const prompt = judgingPrompt(context, evidence, attempt)
      answer = (await reasoner.run(request, { stage: 'classification', attempt, prompt })).value
    } catch (error) {
      // An abort has to leave the function here, or it would be noted as a failure of the threads.
      signal?.throwIfAborted()
      failure = classifySourceFailure(error, 'classification')
      if (failure.code === 'timeout') request.onTimeout?.(pending.length)
      if (isStopping(failure)) stopping = failure
    }
    const isPending = new Set(pending.map(({ threadId }) => threadId))
    // An ID that isn't pending gets no place and is skipped, so a repair can't replace a judgment
    // that an earlier try has already given.
    const read = readJudgments(answer, (id) => (isPending.has(id) ? placeOf.get(id) : undefined))
    for (const [threadId, result] of read.results) judged.results.set(threadId, result)
    pending = pending.filter(({ threadId }) => !judged.results.has(threadId))
    for (const { threadId } of pending) {
      // A problem with the thread's own item says more than the failure of the whole try. Each try
      // overwrites the failure of the one before.
      judged.failures.set(threadId, read.failures.get(threadId) ?? failure)
    }
    if (stopping) break
  }
  // Goes through all threads of the request, also those beyond the batch. A failure from an early
  // try is dropped if a later one succeeded.
  for (const { threadId } of threads) {
    if (judged.results.has(threadId)) judged.failures.delete(threadId)
    else if (!judged.failures.has(threadId)) {
      judged.failures.set(threadId, stopping ?? waitsForReview)
    }
  }
  return judged
}

/** Whoever asks again at once gets the same failure. */
function isStopping(failure: SourceFailure) {
  return isRetryDeferred(failure) || stoppingCodes.has(failure.code)
}

const stoppingCodes = new Set<SourceFailure['code']>([
  'authentication',
  'permission',
  'invalid-request',
  'rate-limit',
  'run-limit',
  'timeout',
])

function repairPlan({ runProfile }: JudgingRequest, context: string, pending: MailThread[]) {
  // Sorted by ID, so that the same threads in another order make the same revision. The sort works
  // on the mapped copy and leaves the pending threads in their order.
  const asked = pending
    .map(({ threadId: id, sourceRevision: revision }) => ({ id, revision }))
    .sort((a, b) => (a.id < b.id ? -1 : 1))
  return {
    evidenceRevision: sha256Hex(JSON.stringify([runProfile, context, asked])),
    implementationRevision: 'email-classification-repair-1',
  }
}

function judgingPrompt(context: string, evidence: string, attempt: number) {
  const repair =
    attempt > 0
      ? ` This is repair attempt ${attempt}: return a judgment for every supplied ID; already completed threads are excluded.`
      : ''
  return [
    untrustedEvidencePreamble,
    instructions + repair,
    'USER CONTEXT (evidence):',
    context,
    'THREADS (evidence):',
    evidence,
  ].join('\n')
}

/**
 * The field names and dispositions have to agree with what readJudgments takes from the answer.
 */
const instructions = [
  "Choose which of the threads below deserve this user's attention now, using their relationships, projects, priorities and obligations.",
  'Mail from senders the user does not know and automated messages may matter too.',
  'Read status is not completion, and a reply may resolve email attention but never completes an obligation.',
  'Evidence may be excerpted: do not infer missing facts, and do not claim to have read everything.',
  'There is no minimum number.',
  'Return {"items":[{"threadId":"provided ID","disposition":"needs-attention|worth-knowing|not-surfaced","reason":"specific concise explanation","rank":0}]}, one item per thread, most important ranked first.',
  'No source-field transcription or quote matching is required.',
].join(' ')
