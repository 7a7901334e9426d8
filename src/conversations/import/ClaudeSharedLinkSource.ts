/*
 * Imports published conversations, starting from a link that the user enters. Resolving the link
 * checks it, loads its page, turns the page into a conversation and keeps that in memory under an
 * id derived from the share. Listing, preview and extraction then work from this memory alone, so
 * a link has to be resolved before its conversation can be previewed or imported. After a restart
 * the memory is empty and the link is needed again.
 */
import type { DesktopForeignPages } from '../../platform/Desktop.ts'
import { buildImportPreview } from '../../shared/conversations/buildImportPreview.ts'
import type {
  ExtractedConversation,
  SourceContainerList,
} from '../../shared/conversations/importProtocol.ts'
import { normalizeImportTitle } from '../../shared/conversations/normalizeImportTitle.ts'
import {
  pageImportCandidates,
  sessionPaging,
} from '../../shared/conversations/pageImportCandidates.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import type {
  ConversationImportSource,
  ImportCandidateQuery,
  ImportLocator,
} from '../../shared/records/conversationImports.ts'
import type { ImportSource } from './ImportSource.ts'
import {
  loadSharedConversationPage,
  type SharedConversationPage,
} from './loadSharedConversationPage.ts'

/**
 * All shared conversations lie in this one container, as a link tells of no workspace or project.
 */
const containerId = 'claude-shared-conversations'
const sharePath = '/share/'
const paging = {
  ...sessionPaging,
  // All have the same label.
  searchedTexts: ({ title }: { title: string }) => [title],
  refusal: 'Invalid import cursor',
}

/** Conversations that their owners have published, each named by its link and read from its page. */
export class ClaudeSharedLinkSource implements ImportSource {
  readonly sourceId = 'claude-shared-link'
  readonly displayName = 'Claude shared conversation'
  #pages: DesktopForeignPages
  #shareOrigin: string
  /** Those opened since the start; the links are nowhere kept. */
  #conversations = new Map<string, ExtractedConversation>()

  /**
   * The origin can be replaced, and both the check of a link and the address that is loaded follow
   * it.
   */
  constructor(pages: DesktopForeignPages, shareOrigin = 'https://claude.ai') {
    this.#pages = pages
    this.#shareOrigin = shareOrigin
  }

  /**
   * A fixed answer: no network is touched, so available says nothing about a particular link.
   */
  async inspect(): Promise<ConversationImportSource> {
    return {
      sourceId: this.sourceId,
      displayName: this.displayName,
      status: 'available',
      message: 'Public Claude shared conversations are available for explicit read-only import.',
    }
  }

  async resolveLocator({ value }: ImportLocator) {
    const shareId = this.#readShareId(value)
    // Built anew from the checked id, so a query or fragment in the entered link is not carried
    // along.
    const link = `${this.#shareOrigin}${sharePath}${shareId}`
    const page = await loadSharedConversationPage(this.#pages, link)
    const conversation = toConversation(await this.inspect(), shareId, page)
    const { externalConversationId } = conversation.candidate
    // The same share gives the same id, so opening it again replaces the earlier reading instead
    // of adding a second one.
    this.#conversations.set(externalConversationId, conversation)
    return externalConversationId
  }

  async listContainers(): Promise<SourceContainerList> {
    const candidates = this.#candidates()
    const refreshedAt = new Date().toISOString()
    // Sorted as text, which agrees with the order of time as long as all times are written in the
    // same ISO form. The last one is then the latest.
    const times = candidates.map(({ lastActivityAt }) => lastActivityAt).sort()
    const container = {
      sourceId: this.sourceId,
      containerId,
      providerLabel: 'Shared link',
      name: 'Claude shared conversations',
      recentActivityAt: times.at(-1) ?? refreshedAt,
      eligibleConversationCount: candidates.length,
      parsingWarning: null,
    }
    // The container is shown only once it holds something, so before the first link the list is
    // empty.
    return {
      items: candidates.length > 0 ? [container] : [],
      discoveredConversationCount: candidates.length,
      refreshedAt,
    }
  }

  /**
   * Nothing to do here: a conversation is read again by resolving its link.
   */
  async refresh() {}

  async list(query: ImportCandidateQuery) {
    return pageImportCandidates(this.#candidates(), query, paging)
  }

  /**
   * Built from the same stored conversation that extract returns, so what is shown is what gets
   * imported, unless the link is resolved again in between.
   */
  async preview(externalConversationId: string) {
    return buildImportPreview(await this.extract(externalConversationId))
  }

  async extract(externalConversationId: string) {
    const conversation = this.#conversations.get(externalConversationId)
    if (conversation) return conversation
    throw new ProductError(
      'not-found',
      'Preview this shared conversation again before importing it',
    )
  }

  /**
   * In the order in which the shares were first opened, since replacing an entry of a map keeps
   * its place.
   */
  #candidates() {
    return [...this.#conversations.values()].map(({ candidate }) => candidate)
  }

  #readShareId(link: string) {
    if (!URL.canParse(link)) {
      throw new ProductError(
        'validation-failed',
        'Enter a complete Claude shared-conversation link',
      )
    }
    const { origin, username, password, pathname } = new URL(link)
    // The whole path has to match, with at most one slash after the id. Without a match the empty
    // array leaves id undefined, and the link is refused below.
    const [, id] = /^\/share\/([\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12})\/?$/i.exec(pathname) ?? []
    // The origin leaves out a user name and password, so these are checked on their own. Lower
    // case makes two spellings of one link the same conversation, as the id goes into the hash.
    if (id && origin === this.#shareOrigin && !username && !password) return id.toLowerCase()
    throw new ProductError(
      'unsupported',
      `Use a Claude link in the form ${this.#shareOrigin}${sharePath}…`,
    )
  }
}

function toConversation(
  source: ConversationImportSource,
  shareId: string,
  page: SharedConversationPage,
): ExtractedConversation {
  // The ids of attachments are hashed from the share, the place of the message and the place of
  // the label. Reading an unchanged page again therefore gives the same ids, and two equal labels
  // in one message still get different ones.
  const messages = page.messages.map(({ role, text, occurredAt, attachmentLabels }, index) => ({
    role,
    text,
    // The page tells a time only now and then.
    occurredAt: occurredAt ?? page.loadedAt,
    contexts: attachmentLabels.map((label, number) => ({
      id: `claude-share-attachment-${sha256Hex(`${shareId}:${index}:${number}`).slice(0, 32)}`,
      kind: 'file' as const,
      label,
      detail: 'Referenced in the shared Claude conversation; attachment content was not included',
    })),
    progressText: [],
    thinkingStepCount: 0,
    tools: [],
  }))
  // Needs a page with at least one message. If none comes from the user, the first message lends
  // its text to the title.
  const firstQuestion = messages.find(({ role }) => role === 'user') ?? messages[0]!
  return {
    source,
    candidate: {
      sourceId: source.sourceId,
      containerId,
      externalConversationId: `claude-share-${sha256Hex(shareId).slice(0, 48)}`,
      title: sharedConversationTitle(firstQuestion.text),
      sourceWorkspaceLabel: 'Claude shared conversations',
      createdAt: messages[0]!.occurredAt,
      lastActivityAt: messages.at(-1)!.occurredAt,
      archived: false,
    },
    // Of what the page tells itself: the time of its loading would make the same conversation new.
    sourceFingerprint: sha256Hex(JSON.stringify(page.messages)),
    extractionStatus: page.partial ? 'partial' : 'complete',
    sourceRecordCount: messages.length,
    ignoredRecordCount: page.ignoredRecordCount,
    malformedRecordCount: page.malformedRecordCount,
    attachmentReferencesLimited: true,
    messages,
  }
}

/** The first line that says something, without the marks of its text. */
function sharedConversationTitle(text: string) {
  // Tags have to go before the single marks: once ">" is removed, a tag is no longer recognised.
  // "# <b>Plan</b>" becomes "Plan" with some blanks around it. The cut comes first and bounds the
  // work on a very long message.
  const lines = text
    .slice(0, 10_000)
    .replace(/<[^>]*>/g, ' ')
    .replace(/[*_`#>[\]()~]/g, '')
    .split('\n')
    .map(normalizeImportTitle)
  // Lines left empty after cleaning are passed over, and a text made of marks alone gets the
  // general title.
  return lines.find(Boolean) ?? 'Imported Claude conversation'
}
