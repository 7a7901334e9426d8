/*
 * Checks whether tasks drawn from one excerpt of a cut source were settled or reopened in its
 * other excerpts. Each proposal under review has a state with the next excerpt to look at; the
 * main loop takes the first unfinished one, puts it in a page with others that wait at the same
 * excerpt, and moves those in the page one excerpt on. Answers are checked in full before a state
 * is saved, and saved states let a later run go on where this one ended. Resolved proposals are
 * left out of the result; uncertain ones stay in it and are also named apart.
 */
import * as z from 'zod'
import { RoutineStageError } from '../../../runtime/RoutineStageError.ts'
import type { StageStore } from '../../../runtime/stages/SavedGeneration.ts'
import { ProductError } from '../../../shared/errors/ProductError.ts'
import { parseJson } from '../../../shared/parseJson.ts'
import {
  countSchema,
  hexDigestSchema,
  offsetDateTimeSchema,
} from '../../../shared/records/scalars.ts'
import type { CaptureObservation, CaptureProposal } from '../captureRecords.ts'
import type { CurrencyCheck } from './CooperativeSerializer.ts'
import { jsonDigest } from './jsonDigest.ts'
import { savingStage } from './stageFailure.ts'

const candidatesOfPage = 16
const bytesOfPage = 262_144
/** The room that a repair needs for the answer that it repairs. */
const bytesOfRepair = 65_536

const quoteSchema = z.string().min(1).max(2000)
const statusSchema = z.enum(['open', 'resolved', 'uncertain'])

/**
 * A status other than open must have its proof. An open one may have it too, after a task was
 * reopened.
 */
const reviewStateSchema = z
  .strictObject({
    id: hexDigestSchema,
    /** The first excerpt that isn't reviewed yet. */
    next: countSchema,
    status: statusSchema,
    /** On what the status rests. */
    proof: z
      .strictObject({ index: countSchema, quote: quoteSchema, occurredAt: offsetDateTimeSchema })
      .nullable(),
  })
  .refine(({ status, proof }) => status === 'open' || proof !== null)
type ReviewState = z.infer<typeof reviewStateSchema>

/** What the model decides about the tasks that one excerpt may have settled. */
export const threadReviewDecisionsSchema = z.strictObject({
  decisions: z
    .array(
      z.strictObject({
        id: hexDigestSchema,
        disposition: z.enum(['unchanged', 'resolved', 'reopened', 'uncertain']),
        quote: quoteSchema.nullable(),
        sourceOccurredAt: offsetDateTimeSchema.nullable(),
      }),
    )
    .max(candidatesOfPage),
})
type Decision = z.infer<typeof threadReviewDecisionsSchema>['decisions'][number]

const outputSchema = z.strictObject({ id: hexDigestSchema, value: z.json() })

export interface ReviewPage {
  candidates: { id: string; proposal: CaptureProposal; status: ReviewState['status'] }[]
  /** One excerpt, as the model reads it. */
  evidence: string
}

interface ReviewRequest {
  proposals: readonly CaptureProposal[]
  /** The batch from which they come. */
  selected: readonly CaptureObservation[]
  /** Those of all batches. */
  fragments: readonly CaptureObservation[]
  /** That of the plan of the batches. */
  revision: string
  stages: StageStore | undefined
  assertCurrent: CurrencyCheck
  /** Ends the pass when the time is too short for a review, or for a repair. */
  reserve(isRepair: boolean): void
  sourceKey(observation: CaptureObservation): string
  matches(proposal: CaptureProposal, observation: CaptureObservation): boolean
  verifies(quote: string, time: string, observation: CaptureObservation): boolean
  render(observations: CaptureObservation[]): string
  /** The most proposals for one question. */
  quantum: number
  review(page: ReviewPage): Promise<unknown>
  /**
   * When it is given, raw answers are also saved, and a page keeps 65,536 bytes free for the
   * answer to be repaired.
   */
  repair?(page: ReviewPage, previous: unknown, evidenceRevision: string): Promise<unknown>
}

interface Reviewed {
  proposal: CaptureProposal
  source: string
  excerpts: CaptureObservation[]
  state: ReviewState
}

/**
 * A task that comes from one excerpt of a long thread may be done in another one: each goes through
 * all of them. Every decision is saved, so that a stop costs nothing.
 */
export async function reviewSourceThreads(request: ReviewRequest) {
  const { proposals, assertCurrent } = request
  // Proposals with equal JSON become one. The map keeps the place of the first and the object of
  // the last, and the returned set of uncertain ones holds these same objects.
  const distinct = [...new Map(proposals.map((one) => [jsonDigest(one), one])).values()]
  const uncertain = new Set<CaptureProposal>()
  const reviewed: Reviewed[] = []
  for (const proposal of distinct) {
    const found = await beginReview(request, proposal)
    if (found === 'several-sources') uncertain.add(proposal)
    else if (found) reviewed.push(found)
  }

  // The loop ends because the first unfinished proposal is always in the page: it either moves on
  // by one excerpt or the page throws.
  for (;;) {
    const first = reviewed.find(({ state, excerpts }) => state.next < excerpts.length)
    if (!first) break
    await assertCurrent()
    await reviewPage(request, reviewed, first, distinct)
  }

  const resolved = new Set<CaptureProposal>()
  for (const { proposal, state } of reviewed) {
    if (state.status === 'resolved') resolved.add(proposal)
    if (state.status === 'uncertain') uncertain.add(proposal)
  }
  return { proposals: distinct.filter((proposal) => !resolved.has(proposal)), uncertain }
}

async function beginReview(
  request: ReviewRequest,
  proposal: CaptureProposal,
): Promise<Reviewed | 'several-sources' | undefined> {
  const { selected, fragments, revision, stages, sourceKey, matches } = request
  const supporting = selected.filter((observation) => matches(proposal, observation))
  const source = supporting.find(({ captureExcerpt }) => captureExcerpt)?.captureExcerpt?.source
  // A proposal that no excerpt supports needs no review and is kept as it is.
  if (!source) return undefined
  const sources = supporting.map((one) => one.captureExcerpt?.source ?? sourceKey(one))
  if (new Set(sources).size > 1) return 'several-sources'
  if (!stages) {
    const message = 'Fragmented source review requires admitted checkpoints.'
    throw new ProductError('uncertain-outcome', message)
  }
  const excerpts: CaptureObservation[] = []
  for (const fragment of fragments) {
    const { captureExcerpt: excerpt } = fragment
    if (excerpt?.source === source) excerpts[excerpt.index] ??= fragment
  }
  // Array.from turns holes into undefined, which the test would otherwise skip. With only the
  // indexes 0 and 2 the length is 3 and the hole fails; a lost last excerpt shows in a total
  // greater than the length.
  const isWhole = Array.from(excerpts).every(
    (excerpt) => excerpt?.captureExcerpt?.total === excerpts.length,
  )
  if (!isWhole)
    throw new RoutineStageError(
      'invalid-evidence',
      'Source review requires every acquired excerpt.',
    )
  // A new plan, source or wording of the proposal gives another id, so an old state is never
  // applied to it.
  const id = jsonDigest(['capture-thread-review-2', revision, source, proposal])
  const saved = await stages.read(id)
  const state = reviewStateSchema.safeParse(parseJson(saved ?? '')).data
  if (state && isUsable(request, state, { id, proposal, excerpts }))
    return { proposal, source, excerpts, state }
  if (saved !== null) await stages.remove(id)
  return { proposal, source, excerpts, state: { id, next: 0, status: 'open', proof: null } }
}

function isUsable(
  { verifies }: ReviewRequest,
  { id, next, proof }: ReviewState,
  given: Pick<Reviewed, 'proposal' | 'excerpts'> & { id: string },
) {
  // A position equal to the number of excerpts is allowed and means that the review is complete.
  if (id !== given.id || next > given.excerpts.length) return false
  if (!proof) return true
  const { index, quote, occurredAt } = proof
  // The quote is checked once more against the excerpt at hand, and its index must lie among those
  // already seen.
  return (
    index < next &&
    isNoEarlier(occurredAt, given.proposal.sourceOccurredAt) &&
    verifies(quote, occurredAt, given.excerpts[index]!)
  )
}

/** Asks about all that waits for the same excerpt, as far as one question holds it. */
async function reviewPage(
  request: ReviewRequest,
  reviewed: Reviewed[],
  first: Reviewed,
  distinct: CaptureProposal[],
) {
  const { revision, render, assertCurrent, reserve, repair } = request
  const { source } = first
  const position = first.state.next
  const excerpt = first.excerpts[position]
  if (!excerpt) throw new RoutineStageError('invalid-evidence', 'Source excerpt is unavailable.')
  const waiting = reviewed.filter(
    ({ state, ...one }) => one.source === source && state.next === position,
  )
  const { page, members } = fillPage(request, waiting, render([excerpt]))

  // The candidates with their present status are part of the id, so a saved answer is found again
  // only for exactly the same question.
  const output = new PageOutput(
    request,
    jsonDigest(['capture-thread-output-1', revision, source, position, page.candidates]),
  )
  let value: unknown = await output.read()
  if (value === undefined) {
    await assertCurrent()
    reserve(false)
    value = (await request.review(page)) ?? null
    await assertCurrent()
    // Saved before it is judged: after a stop, a bad answer goes straight to the repair without
    // another review.
    await output.save(value)
  }
  const decide = (answer: unknown) =>
    members.map((member) => {
      const decision = decisionsOf(answer, page).get(member.state.id)!
      return nextState(request, member, { decision, position, excerpt })
    })
  let states: ReviewState[]
  try {
    states = decide(value)
  } catch (failure) {
    // Only a RoutineStageError leads to a repair, and only once for a page; the second judgement
    // stands outside the try, so its failure reaches the caller.
    if (!(failure instanceof RoutineStageError) || !repair) throw failure
    await assertCurrent()
    reserve(true)
    const parts = ['capture-thread-repair-evidence-1', revision, source, position, distinct]
    value = (await repair(page, value, jsonDigest(parts))) ?? null
    await assertCurrent()
    await output.save(value)
    states = decide(value)
  }
  for (const [index, member] of members.entries()) {
    const state = states[index]!
    await assertCurrent()
    await savingStage(async () => request.stages!.write(state.id, JSON.stringify(state)))
    await assertCurrent()
    // Memory follows the store: if saving fails, the member still stands at the excerpt that it
    // has to repeat.
    member.state = state
  }
  await output.remove()
}

function fillPage({ quantum, repair }: ReviewRequest, waiting: Reviewed[], evidence: string) {
  const members: Reviewed[] = []
  let candidates: ReviewPage['candidates'] = []
  const room = bytesOfPage - Buffer.byteLength(evidence)
  for (const member of waiting) {
    // A quantum of 0 counts as 1, and one of 40 as 16.
    if (members.length === Math.min(candidatesOfPage, Math.max(1, quantum))) break
    const { proposal, state } = member
    const more = [...candidates, { id: state.id, proposal, status: state.status }]
    const bytes = Buffer.byteLength(JSON.stringify(more))
    // Evidence of 150,000 bytes leaves 112,144, or 46,608 with a repair. The first that doesn't
    // fit ends the page, and it waits with those behind it for a later one at the same excerpt.
    if (bytes + (repair ? bytesOfRepair : 0) > room) break
    candidates = more
    members.push(member)
  }
  if (members.length === 0) {
    const message = 'A source proposal exceeds its review bound.'
    throw new RoutineStageError('invalid-evidence', message)
  }
  return { members, page: { candidates, evidence } }
}

function decisionsOf(answer: unknown, { candidates }: ReviewPage) {
  // An answer of the wrong shape becomes an empty list and fails the count below.
  const decisions = threadReviewDecisionsSchema.safeParse(answer).data?.decisions ?? []
  const byId = new Map(decisions.map((decision) => [decision.id, decision]))
  // Comparing both counts catches an id given twice: two decisions for the same one of two
  // candidates leave a map of size 1.
  if (byId.size !== candidates.length || decisions.length !== candidates.length)
    throw new RoutineStageError('invalid-output', 'Source review returned incomplete decisions.')
  if (!candidates.every(({ id }) => byId.has(id)))
    throw new RoutineStageError('invalid-output', 'Source review used an unknown proposal.')
  return byId
}

function nextState(
  { verifies }: ReviewRequest,
  { proposal, state }: Reviewed,
  at: { decision: Decision; position: number; excerpt: CaptureObservation },
): ReviewState {
  const { decision, position, excerpt } = at
  const { disposition, quote, sourceOccurredAt: occurredAt } = decision
  const seen = { ...state, next: position + 1 }
  if (disposition === 'unchanged') {
    if (quote === null && occurredAt === null) return seen
    const message = 'Unchanged source review must not claim new evidence.'
    throw new RoutineStageError('invalid-output', message)
  }
  const isCited =
    quote !== null &&
    occurredAt !== null &&
    isNoEarlier(occurredAt, proposal.sourceOccurredAt) &&
    verifies(quote, occurredAt, excerpt)
  if (!isCited) {
    const message = 'Source review must cite its actual later evidence.'
    throw new RoutineStageError('invalid-evidence', message)
  }
  const known = state.proof?.occurredAt ?? proposal.sourceOccurredAt
  // Evidence older than what the status rests on can't overturn it, and only the excerpt is marked
  // as seen.
  if (!isNoEarlier(occurredAt, known)) return seen
  const decided = disposition === 'reopened' ? 'open' : disposition
  // Of two things that were said at once, nobody knows which holds.
  const isContradiction =
    state.proof !== null && isNoEarlier(known, occurredAt) && decided !== state.status
  // With a proof at 10:00 that resolved the task, a reopening also at 10:00 gives uncertain, while
  // one at 10:01 gives open.
  const status = isContradiction ? 'uncertain' : decided
  return { ...seen, status, proof: { index: position, quote, occurredAt } }
}

/** The answer to one question, kept until its decisions are saved. */
class PageOutput {
  #request: ReviewRequest
  #id: string

  constructor(request: ReviewRequest, id: string) {
    this.#request = request
    this.#id = id
  }

  async read() {
    const text = await this.#stages?.read(this.#id)
    if (!text) return undefined
    const saved = outputSchema.safeParse(parseJson(text)).data
    if (saved?.id === this.#id) return saved.value
    await this.#stages?.remove(this.#id)
    return undefined
  }

  async save(value: unknown) {
    const text = JSON.stringify(value) ?? 'null'
    const isLarge = Buffer.byteLength(text) > bytesOfPage
    // The note kept for an oversized answer has no decisions, so a later run that reads it goes on
    // to the repair; the present run still uses the whole answer.
    const kept = isLarge ? { discarded: 'oversized-generated-output' } : value
    await savingStage(async () =>
      this.#stages?.write(this.#id, JSON.stringify({ id: this.#id, value: kept })),
    )
  }

  async remove() {
    await this.#stages?.remove(this.#id)
  }

  /** Without a repair, an answer is of no use later. */
  get #stages() {
    // Undefined here makes reading find nothing, and saving and removing do nothing.
    return this.#request.repair && this.#request.stages
  }
}

function isNoEarlier(time: string, other: string) {
  // Instants are compared and not texts, so 12:00+02:00 equals 10:00Z. A time that can't be parsed
  // gives NaN, which makes this false.
  return Date.parse(time) >= Date.parse(other)
}
