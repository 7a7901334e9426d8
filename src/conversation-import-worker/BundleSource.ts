/*
 * Offers the conversations of one chosen bundle file for import. ChosenFile reads the file whole
 * through readBundle and keeps the result, from which the listing and extracting methods answer.
 * Both use the same test for what is offered and the same mapping to a candidate, so a listed id
 * can be handed back to get the conversation. While no bundle could be read, inspecting and
 * listing containers still answer, whereas listing and extracting conversations throw.
 */
import type { ImportSourceAdapter } from '../shared/conversations/ImportSourceAdapter.ts'
import {
  type ExtractedConversation,
  type ExtractedMessage,
  maximumMessageLength,
  type SourceCandidate,
} from '../shared/conversations/importProtocol.ts'
import { importSourceNames } from '../shared/conversations/importSourceNames.ts'
import { isMessageEvent } from '../shared/conversations/messageEvents.ts'
import { normalizeImportTitle } from '../shared/conversations/normalizeImportTitle.ts'
import { pageImportCandidates } from '../shared/conversations/pageImportCandidates.ts'
import { ProductError } from '../shared/errors/ProductError.ts'
import { cutText } from '../shared/memory/cutText.ts'
import { ConversationBundleFile } from '../shared/node/conversations/ConversationBundleFile.ts'
import { historyFingerprint } from '../shared/node/conversations/historyFingerprint.ts'
import { sha256Hex } from '../shared/node/sha256Hex.ts'
import type {
  ConversationImportSource,
  ImportCandidateQuery,
} from '../shared/records/conversationImports.ts'
import type { ConversationTransferRecord } from '../shared/records/conversationTransfers.ts'
import { ChosenFile } from './ChosenFile.ts'
import { plainImportedMessage } from './plainImportedMessage.ts'

/** Conversations that this application exported, here or elsewhere. */
export class BundleSource implements ImportSourceAdapter {
  #file: ChosenFile<Awaited<ReturnType<typeof readBundle>>>

  constructor(path: string | null) {
    // Nothing is read yet. A path given here is first opened when a method asks for the content.
    this.#file = new ChosenFile(path, readBundle)
  }

  async inspect(): Promise<ConversationImportSource> {
    const description = { sourceId: 'tav-export', displayName: importSourceNames['tav-export'] }
    // A path that can't be read looks the same here as no path, because load swallows the error of
    // reading and returns nothing.
    return (await this.#file.load())
      ? {
          ...description,
          status: 'available',
          message: 'Choose conversations from this Tavrin export.',
        }
      : {
          ...description,
          status: 'unavailable',
          message: 'Choose a conversation bundle exported from Tavrin.',
        }
  }

  selectFile(path: string) {
    // Rejects with the reader's error. The earlier path and content then stay, as they are
    // replaced only after a successful reading.
    return this.#file.select(path)
  }

  refresh() {
    // Reads the same path again and does nothing when none was chosen.
    return this.#file.refresh()
  }

  async listContainers() {
    const bundle = await this.#file.load()
    // The time of this answer, not the time at which the file was read.
    const refreshedAt = new Date().toISOString()
    if (!bundle) return { items: [], discoveredConversationCount: 0, refreshedAt }
    const { header, containerId, records } = bundle
    return {
      items: [
        {
          sourceId: 'tav-export',
          containerId,
          providerLabel: 'Tavrin',
          name: 'Tavrin conversations',
          recentActivityAt: header.createdAt,
          eligibleConversationCount: records.filter(isOffered).length,
          parsingWarning: null,
        },
      ],
      discoveredConversationCount: records.length,
      refreshedAt,
    }
  }

  async list(query: ImportCandidateQuery) {
    const { records, containerId } = await this.#requireBundle()
    // Trashed records are dropped before paging, so they take up no place on a page.
    const candidates = records.filter(isOffered).map((record) => toCandidate(record, containerId))
    return pageImportCandidates(candidates, query)
  }

  async extract(externalConversationId: string): Promise<ExtractedConversation> {
    const { records, containerId } = await this.#requireBundle()
    const record = records.find(({ identity }) => identity === externalConversationId)
    // A trashed conversation gets the same answer as an unknown id, so it can't be imported by
    // asking for it directly.
    if (!record || !isOffered(record)) {
      throw new ProductError('not-found', 'Conversation not found in this Tavrin export.')
    }
    // One referenced attachment is enough to make the extraction partial. The status, the
    // omissions and the limited flag all follow from this one value and so can't contradict each
    // other.
    const hasAttachments = record.attachmentReferenceCount > 0
    // The fingerprint is taken from the record's events, not from the messages, whose texts may
    // have been cut.
    return {
      source: await this.inspect(),
      candidate: toCandidate(record, containerId),
      nativeRecord: record,
      messages: messagesOf(record),
      sourceFingerprint: historyFingerprint(record.events),
      omissions: hasAttachments ? ['attachments'] : [],
      extractionStatus: hasAttachments ? 'partial' : 'complete',
      attachmentReferencesLimited: hasAttachments,
      sourceRecordCount: record.events.length,
      ignoredRecordCount: record.omittedEventCount,
      malformedRecordCount: 0,
    }
  }

  async #requireBundle() {
    // Narrows the content to a bundle, so that callers can destructure it without a check of their
    // own.
    const bundle = await this.#file.load()
    if (bundle) return bundle
    throw new ProductError('not-found', 'Choose a Tavrin conversation bundle first.')
  }
}

async function readBundle(path: string) {
  const records: ConversationTransferRecord[] = []
  // Records arrive one by one through the callback, so the array is complete only once this call
  // has resolved.
  const header = await new ConversationBundleFile().read(path, (record) => records.push(record))
  // Exports of the same workspace share a container id, since it depends on the workspace id
  // alone.
  return { header, records, containerId: sha256Hex(header.workspaceId) }
}

/** What its workspace had thrown away stays there. */
function isOffered({ trashedAt }: ConversationTransferRecord) {
  // Archived conversations are still offered; only the trashing time decides.
  return trashedAt === null
}

/**
 * The identity becomes the external id, which extract later compares with the record's identity,
 * so the two must stay the same value. A title that is empty after normalizing gets the fallback.
 */
function toCandidate(record: ConversationTransferRecord, containerId: string): SourceCandidate {
  return {
    sourceId: 'tav-export',
    containerId,
    externalConversationId: record.identity,
    title: normalizeImportTitle(record.title) || 'Untitled conversation',
    sourceWorkspaceLabel: 'Tavrin',
    createdAt: record.createdAt,
    lastActivityAt: record.updatedAt,
    archived: record.archivedAt !== null,
  }
}

function messagesOf({ events }: ConversationTransferRecord): ExtractedMessage[] {
  // Events that aren't messages are left out. Times are rewritten in UTC, so 10:00 at +02:00
  // becomes 08:00 with a Z, and a time that can't be parsed throws. Only user messages keep their
  // contexts; the others get an empty list.
  return events.filter(isMessageEvent).map((event) => ({
    ...plainImportedMessage(
      event.type,
      cutText(event.text, maximumMessageLength),
      new Date(event.occurredAt).toISOString(),
    ),
    contexts: (event.type === 'user' && event.contexts) || [],
  }))
}
