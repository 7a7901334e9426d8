/*
 * Turns requested promotions from memory documents into task candidates, each backed by a quote
 * found in the document's current text. verifyPromotion settles the collection and the eligible
 * documents once, then takes the items one by one: readSource finds and rereads the document, and
 * verifyItem checks the quote, the names and the day and builds the candidate. ProductErrors of
 * single items are gathered so that one error can report them together, and nothing is returned
 * unless all items pass. With bindings from a prepared proposal, the same path also demands the
 * same collection, documents and revisions.
 */
import { randomUUID } from 'node:crypto'
import { ProductError } from '../../../shared/errors/ProductError.ts'
import { findQuote } from '../../../shared/findQuote.ts'
import { classifyMemoryDocument } from '../../../shared/memory/classifyMemoryDocument.ts'
import type {
  DescribedDocument,
  MemoryCollection,
  MemoryDocument,
} from '../../../shared/memory/memoryDocument.ts'
import { sha256Hex } from '../../../shared/node/sha256Hex.ts'
import type {
  MemoryPromotionItem,
  MemoryPromotionRequest,
} from '../../../shared/records/taskCommands.ts'
import {
  type NewObligation,
  type ObligationCandidate,
  type ObligationPreferences,
  type ObligationSource,
  type StoredObligation,
  taskScopeEnabled,
} from '../../../shared/records/tasks.ts'
import type { MemoryRepository } from '../../../workspace/repository/MemoryRepository.ts'
import { normalizeMatchText } from '../../identityKeys.ts'
import type { TaskService } from '../../TaskService.ts'
import { significantWords } from '../matchWords.ts'
import { promotionBatchFailure } from './promotionBatchFailure.ts'
import { resolveCanonicalMemory } from './resolveCanonicalMemory.ts'
import {
  assertCollectionNamedInInstruction,
  resolveMemoryCollection,
} from './resolveMemoryCollection.ts'
import {
  type QuotedOccurrence,
  resolveQuotedTaskOccurrence,
} from './resolveQuotedTaskOccurrence.ts'

export interface PromotionNeeds {
  memory: MemoryRepository
  tasks: Pick<TaskService, 'preferences' | 'searchForConversation'>
  clock: { now(): Date }
}

export interface VerifiedPromotionItem {
  sourceLabel: string
  /**
   * Hash of document, revision, quote and place; equal values within a batch are refused as
   * duplicates.
   */
  fingerprint: string
  /** An open task says the same. */
  possibleDuplicate: boolean
  documentId: string
  documentRevision: string
  candidate: ObligationCandidate
}

/** What a proposal was prepared from: nothing else may be accepted. */
export interface SourceBindings {
  /**
   * Null when the request named no source scope.
   */
  collectionId: string | null
  /**
   * In the order of the items, since they are looked up by index.
   */
  documents: Pick<VerifiedPromotionItem, 'documentId' | 'documentRevision'>[]
}

interface Terms {
  /** What the user has said, when the tasks are made at once: it must name the collection. */
  instruction?: string
  bound?: SourceBindings
}

/** Proves each item by its source. When one fails, all do, and the error tells of each. */
export async function verifyPromotion(
  request: MemoryPromotionRequest,
  { instruction, bound }: Terms,
  needs: PromotionNeeds,
) {
  const { memory, tasks } = needs
  const { collections, folders } = memory.manifest
  const { sourceScope, scheduleFromSource, items } = request
  const collection = sourceScope ? resolveMemoryCollection(sourceScope, collections) : null
  if (instruction !== undefined && collection)
    assertCollectionNamedInInstruction(instruction, collection, collections)
  // Both sides use null for “no collection”, so adding, dropping or changing the scope after the
  // proposal is a conflict.
  if (bound && bound.collectionId !== (collection?.id ?? null)) {
    const message = 'The source collection changed after this task proposal was prepared.'
    throw new ProductError('conflict', message)
  }
  const isEligible = (document: DescribedDocument) =>
    !collection || belongsTo(document, collection, { collections, folders })
  const eligible = (await memory.list()).filter(
    (document) => document.frontmatter.recordRole !== 'obligation' && isEligible(document),
  )
  const preferences = await tasks.preferences()
  const verified: VerifiedPromotionItem[] = []
  const failures: { index: number; failure: ProductError }[] = []
  for (const [index, item] of items.entries()) {
    try {
      assertWanted(item.task, preferences)
      const document = await readSource(item, {
        eligible,
        isEligible,
        memory,
        bound: bound?.documents[index],
      })
      const found = await verifyItem(item, document, { ...needs, scheduleFromSource })
      // Compares with the items that have passed so far. A quote repeated under two days differs
      // in its place and is allowed when the schedule comes from the source.
      if (verified.some(({ fingerprint }) => fingerprint === found.fingerprint))
        throw refusal(
          `The same source quote from “${document.title}” appears more than once in this batch.`,
        )
      verified.push(found)
    } catch (failure) {
      // Errors of other kinds aren't an answer about the item, so they end the run at once.
      if (!(failure instanceof ProductError)) throw failure
      failures.push({ index, failure })
    }
  }
  if (failures.length) throw promotionBatchFailure(items, failures)
  // An item beyond the bound documents has no binding and is resolved by its selector, so the
  // counts must be compared: three items against two bindings end here.
  if (bound && bound.documents.length !== verified.length) {
    const message = 'The prepared task proposal no longer matches its verified sources.'
    throw new ProductError('conflict', message)
  }
  return { collectionId: collection?.id ?? null, items: verified }
}

function belongsTo(
  document: DescribedDocument,
  { id }: MemoryCollection,
  { collections, folders }: Pick<MemoryRepository['manifest'], 'collections' | 'folders'>,
) {
  return classifyMemoryDocument(document, collections, folders).collectionIds.includes(id)
}

function assertWanted({ scope }: NewObligation, preferences: ObligationPreferences) {
  if (taskScopeEnabled(preferences, scope)) return
  throw new ProductError('policy-blocked', 'This task type is turned off in Settings')
}

interface Sources {
  eligible: DescribedDocument[]
  isEligible(document: DescribedDocument): boolean
  memory: MemoryRepository
  bound: SourceBindings['documents'][number] | undefined
}

/** The document that the item quotes, as its file is now. */
async function readSource(
  { sourceSelector }: MemoryPromotionItem,
  { eligible, isEligible, memory, bound }: Sources,
) {
  // A bound item goes by id and its selector is ignored, so another document with a matching title
  // can't take its place.
  const listed = bound
    ? eligible.find(({ id }) => id === bound.documentId)
    : resolveCanonicalMemory(sourceSelector, eligible)
  if (!listed)
    throw conflict(
      'A source memory is no longer in the authorized collection. Prepare the proposal again.',
    )
  const { id, title, revision } = listed
  // First the listing is held against the proposal, then the document just read against the
  // listing, so the quote is checked in the very revision that was selected.
  if (bound && revision !== bound.documentRevision)
    throw conflict(`“${title}” changed after this task proposal was prepared. Prepare it again.`)
  const document = await memory.read(id)
  if (document.revision !== revision)
    throw conflict(
      `“${title}” changed while its tasks were being prepared. Read it again and retry.`,
    )
  // Role and collection are tested again on what was read, because the candidate is built from
  // this document and not from its listing.
  if (document.frontmatter.recordRole === 'obligation')
    throw refusal('An obligation cannot be promoted from another obligation record.')
  if (!isEligible(document))
    throw conflict(
      `“${title}” moved outside the authorized collection. Prepare the proposal again.`,
    )
  return document
}

async function verifyItem(
  { exactQuote, sourceHeading, task }: MemoryPromotionItem,
  document: MemoryDocument,
  { tasks, clock, scheduleFromSource }: PromotionNeeds & { scheduleFromSource: boolean },
): Promise<VerifiedPromotionItem> {
  const { id, revision, title, markdown } = document
  // From here on the returned quote is used, not exactQuote: the day search looks for it with
  // indexOf and so needs the document's exact characters.
  const quote = findQuote(markdown, exactQuote)
  if (!quote)
    throw refusal(`The quoted task could not be verified in the current revision of “${title}”.`)
  assertProposalGroundedInSource(task, quote, document)
  const day = scheduleFromSource
    ? resolveQuotedTaskOccurrence(document, quote, sourceHeading)
    : undefined
  // A proposed date may confirm the heading's day but not replace it; without one, the heading's
  // day is filled in below.
  if (day && task.scheduledFor && task.scheduledFor !== day.scheduledFor)
    throw refusal(`The proposed date conflicts with the verified day heading in “${title}”.`)

  // The place tells equal quotes apart, such as “0” and “2”. Without a schedule they share
  // “unanchored”, so the same quote twice in a batch is refused.
  const place = String(day?.occurrenceIndex ?? 'unanchored')
  // Built from the whole quote, while the stored one is cut to 2000 characters. The revision is
  // part of it, so a new revision of the document gives new fingerprints.
  const fingerprint = sha256Hex(['memory', id, revision, quote, place].join('\n'))
  const similar = await tasks.searchForConversation(task.text, 'full', isOpen)
  const possibleDuplicate = similar.some((other) => isSameTask(other, task))
  const now = clock.now().toISOString()
  // The commitment is dated by the document's last change, then by its creation, and by the
  // present only if neither is known.
  const occurredAt = document.updatedAt ?? document.createdAt ?? now
  const sourceLabel = title.trim().slice(0, 300)
  const source: ObligationSource = {
    sourceId: randomUUID(),
    kind: 'memory',
    occurredAt,
    quote: quote.slice(0, 2000),
    label: sourceLabel,
    fingerprint,
    connectorId: null,
    providerId: null,
    providerItemId: null,
    documentId: id,
    documentRevision: revision,
  }
  // A likely duplicate isn't refused but marked for review.
  return {
    sourceLabel,
    fingerprint,
    possibleDuplicate,
    documentId: id,
    documentRevision: revision,
    candidate: {
      schemaVersion: 1,
      candidateId: randomUUID(),
      draft: {
        ...task,
        scheduledFor: day?.scheduledFor ?? task.scheduledFor,
        committedAt: occurredAt,
        sources: day ? [source, scheduleSource(source, day)] : [source],
      },
      confidence: possibleDuplicate ? 'review' : 'high',
      reviewReasons: possibleDuplicate ? ['possible-cross-source-duplicate'] : [],
      createdAt: now,
    },
  }
}

/** The heading from which the day comes. */
function scheduleSource(
  source: ObligationSource,
  { evidenceQuote, occurrenceIndex, scheduledFor }: QuotedOccurrence,
): ObligationSource {
  const { documentId, documentRevision, quote, label } = source
  const parts = ['memory-schedule', documentId, documentRevision, quote, occurrenceIndex]
  return {
    ...source,
    sourceId: randomUUID(),
    quote: evidenceQuote.slice(0, 2000),
    label: `${label} — schedule`.slice(0, 300),
    fingerprint: sha256Hex([...parts, evidenceQuote, scheduledFor].join('\n')),
  }
}

/** The model may word the task, but not add a person or project of which the source knows nothing. */
function assertProposalGroundedInSource(
  { counterparty, project }: NewObligation,
  quote: string,
  { title, path }: MemoryDocument,
) {
  // For the quote “Call Ada”, the person “Ada Lund” passes only if “Lund” also stands in the title
  // or path.
  const known = significantWords([quote, title, path].join(' '))
  const isGrounded = (name: string) => {
    const words = [...significantWords(name)]
    // `every` is true for an empty list, so a name without significant words would pass without
    // the length test.
    return words.length > 0 && words.every((word) => known.has(word))
  }
  if (counterparty && !isGrounded(counterparty.displayName))
    throw refusal(`The proposed person is not established by the verified source “${title}”.`)
  if (project && !isGrounded(project.label))
    throw refusal(`The proposed project is not established by the verified source “${title}”.`)
}

const isOpen = ({ state }: StoredObligation) => state === 'open'

/**
 * Dates aren't compared: the same text for two days counts as the same task. A missing person or
 * project equals an empty name.
 */
function isSameTask(one: StoredObligation, other: NewObligation) {
  const textsOf = ({ text, counterparty, project }: NewObligation) =>
    [text, counterparty?.displayName ?? '', project?.label ?? ''].map(normalizeMatchText).join('\n')
  return (
    one.scope === other.scope &&
    one.direction === other.direction &&
    textsOf(one) === textsOf(other)
  )
}

const refusal = (message: string) => new ProductError('validation-failed', message)
const conflict = (message: string) => new ProductError('conflict', message)
