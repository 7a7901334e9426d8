/*
 * Turns passages of the memory into tasks along two paths: `prepare` followed by `accept`, or
 * `promote` in one call. Both prove the request with `verifyPromotion` and end in `#commit`, which
 * places the whole batch inside one memory write. Two stores keyed by conversation carry state
 * between calls, one for proposals awaiting approval and one for requests that failed. `retry`
 * feeds the failed request back into `prepare`.
 */
import { randomUUID } from 'node:crypto'
import { ProductError } from '../../../shared/errors/ProductError.ts'
import {
  type MemoryPromotionProposal,
  type MemoryPromotionRequest,
  type MemoryPromotionResult,
  memoryPromotionRequestSchema,
  memoryPromotionResultSchema,
} from '../../../shared/records/taskCommands.ts'
import type {
  CandidatePlacementResult,
  TaskSuggestions,
} from '../../suggestions/TaskSuggestions.ts'
import { RecentRequests } from './RecentRequests.ts'
import {
  type PromotionNeeds,
  type SourceBindings,
  type VerifiedPromotionItem,
  verifyPromotion,
} from './verifyPromotion.ts'

interface Needs extends PromotionNeeds {
  suggestions: Pick<TaskSuggestions, 'promoteCandidates'>
}

/**
 * `bound` records the collection and the document revisions found by `prepare`, so that `accept`
 * verifies against those and not against whatever the selectors would match later.
 */
interface PendingPromotionProposal {
  proposalId: string
  request: MemoryPromotionRequest
  bound: SourceBindings
}

/**
 * Makes tasks of what stands in the memory. The model chooses and words them; that each is there, and
 * on which day, is proved here. `automatic` places them at once, else the user reviews them.
 */
export class MemoryTaskPromotions {
  #needs: Needs
  /**
   * Holds one proposal for each conversation: preparing another replaces it, and the earlier id is
   * then refused by `accept`.
   */
  #pending: RecentRequests<PendingPromotionProposal>
  #failed: RecentRequests<MemoryPromotionRequest>

  constructor(needs: Needs) {
    this.#needs = needs
    this.#pending = new RecentRequests(needs.clock)
    this.#failed = new RecentRequests(needs.clock)
  }

  /** Verifies the request and keeps it for the user's approval. Writes nothing. */
  async prepare(
    input: MemoryPromotionRequest,
    conversationId: string,
  ): Promise<MemoryPromotionProposal> {
    // Input that does not fit the schema throws here, before `#verify`, and so is not kept for
    // `retry`.
    const request = memoryPromotionRequestSchema.parse(input)
    const { collectionId, items } = await this.#verify(request, conversationId)
    const proposalId = randomUUID()
    // Has one entry for each item, in item order, even when several items come from the same
    // document.
    const bound = {
      collectionId,
      documents: items.map(({ documentId, documentRevision }) => ({
        documentId,
        documentRevision,
      })),
    }
    // Reached only after verification, so a failed attempt leaves an earlier proposal of this
    // conversation available.
    const expiresAt = this.#pending.keep(conversationId, { proposalId, request, bound })
    this.#failed.forget(conversationId)
    return {
      proposalId,
      sourceScope: request.sourceScope,
      itemCount: items.length,
      items: items.map(({ sourceLabel, candidate: { draft } }) => ({
        sourceLabel,
        text: draft.text,
        scheduledFor: draft.scheduledFor,
      })),
      expiresAt,
    }
  }

  /** Does what the user has approved, unless a source has changed since. */
  async accept(proposalId: string, automatic: boolean, conversationId: string) {
    const pending = this.#pending.find(conversationId)
    // An unknown, expired or replaced id and one from another conversation all end here with the
    // same message.
    if (pending?.proposalId !== proposalId) {
      const message = 'That task proposal is no longer available. Ask me to prepare it again.'
      throw new ProductError('not-found', message)
    }
    const { request, bound } = pending
    // Calls `verifyPromotion` directly instead of `#verify`, so a failure here is not offered to
    // `retry`. The proposal stays pending until the commit succeeds, and can be accepted again
    // before it expires.
    const { items } = await verifyPromotion(request, { bound }, this.#needs)
    const result = await this.#commit(items, automatic)
    // Another one may have been prepared meanwhile.
    if (this.#pending.find(conversationId) === pending) this.#pending.forget(conversationId)
    return result
  }

  /** Verifies and places at once. The user's own words must name the collection, if there is one. */
  async promote(
    input: MemoryPromotionRequest,
    automatic: boolean,
    conversationId: string,
    instruction: string,
  ) {
    const request = memoryPromotionRequestSchema.parse(input)
    const { items } = await this.#verify(request, conversationId, instruction)
    const result = await this.#commit(items, automatic)
    // Runs only after a successful commit, and drops whatever proposal or failed request the
    // conversation still had.
    this.#pending.forget(conversationId)
    this.#failed.forget(conversationId)
    return result
  }

  /** Prepares once more what has failed, without the model having to repeat it. */
  async retry(conversationId: string) {
    const request = this.#failed.find(conversationId)
    // The request is not removed first: `prepare` forgets it on success, or keeps it anew when
    // verification fails again.
    if (request) return this.prepare(request, conversationId)
    const message = 'There is no recent failed task proposal to retry in this conversation.'
    throw new ProductError('not-found', message)
  }

  async #verify(request: MemoryPromotionRequest, conversationId: string, instruction?: string) {
    try {
      return await verifyPromotion(request, { instruction }, this.#needs)
    } catch (failure) {
      // Only a `ProductError` is worth a retry by the conversation; other failures pass through
      // without being kept. Keeping replaces an earlier failed request and restarts its hour.
      if (failure instanceof ProductError) this.#failed.keep(conversationId, request)
      throw failure
    }
  }

  #commit(items: VerifiedPromotionItem[], automatic: boolean): Promise<MemoryPromotionResult> {
    const { memory, suggestions } = this.#needs
    // Passes on the revisions that were verified, so the write is tied to the same text the quotes
    // were proved against.
    const expectedSources = items.map(({ documentId, documentRevision: revision }) => ({
      documentId,
      revision,
    }))
    return memory.withWrite(
      async () => {
        // With `automatic` true and a possible duplicate, `autoAccept` is false, but the candidate
        // goes in unchanged, without the reason that `forReview` adds.
        const placed = await suggestions.promoteCandidates(
          items.map(({ candidate, possibleDuplicate }) => ({
            candidate: automatic ? candidate : forReview(candidate),
            autoAccept: automatic && !possibleDuplicate,
          })),
        )
        // Results are paired with items by position alone, so a different count would make that
        // pairing meaningless.
        if (placed.length !== items.length) {
          const message = 'The task batch did not return a result for every item'
          throw new ProductError('conflict', message)
        }
        return memoryPromotionResultSchema.parse({
          items: items.map((item, index) => describe(item, placed[index]!)),
        })
      },
      { expectedSources },
    )
  }
}

/**
 * Returns a copy and leaves the verified candidate untouched. The set keeps the added reason from
 * appearing twice.
 */
function forReview(candidate: VerifiedPromotionItem['candidate']) {
  const reviewReasons = [...new Set([...candidate.reviewReasons, 'user-requested-review'])]
  return { ...candidate, confidence: 'review' as const, reviewReasons }
}

function describe(
  { sourceLabel, candidate }: VerifiedPromotionItem,
  placed: CandidatePlacementResult,
): MemoryPromotionResult['items'][number] {
  // The values for an outcome without a task or candidate; each case below overrides only what it
  // knows. A suppressed item therefore keeps all the nulls.
  const item = {
    sourceLabel,
    text: candidate.draft.text,
    obligationId: null,
    revision: null,
    candidateId: null,
    undoAvailable: false,
  }
  // There is no default on purpose of type checking: under strict checks, a new status without a
  // case fails to compile, since the result may not be undefined.
  switch (placed.status) {
    case 'accepted': {
      const { obligation, undoAvailable } = placed.mutation
      const { obligationId, revision } = obligation
      return { ...item, outcome: 'created', obligationId, revision, undoAvailable }
    }
    case 'existing': {
      const { obligationId, revision } = placed
      return { ...item, outcome: 'existing', obligationId, revision }
    }
    case 'queued':
      return { ...item, outcome: 'staged', candidateId: placed.candidateId }
    case 'suppressed':
      return { ...item, outcome: 'suppressed' }
  }
}
