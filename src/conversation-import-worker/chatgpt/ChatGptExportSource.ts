/*
 * Presents a chosen ChatGPT export as an import source. ChosenFile holds the parsed conversations
 * by id, and listing works on their candidates alone. Only extraction walks through a
 * conversation's nodes to get the messages. Errors of reading reach the caller when a file is
 * chosen or refreshed; the other methods treat an unreadable file as having no content.
 */
import type { ImportSourceAdapter } from '../../shared/conversations/ImportSourceAdapter.ts'
import type { ExtractedConversation } from '../../shared/conversations/importProtocol.ts'
import { importSourceNames } from '../../shared/conversations/importSourceNames.ts'
import { pageImportCandidates } from '../../shared/conversations/pageImportCandidates.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type {
  ConversationImportSource,
  ImportCandidateQuery,
} from '../../shared/records/conversationImports.ts'
import { ChosenFile } from '../ChosenFile.ts'
import { requireConversation } from '../requireConversation.ts'
import { readChatGptConversations } from './chatGptConversations.ts'
import { readChatGptBranch } from './readChatGptBranch.ts'

type ChatGptConversations = Awaited<ReturnType<typeof readChatGptConversations>>

/** The data export that the user downloaded from ChatGPT and chose. */
export class ChatGptExportSource implements ImportSourceAdapter {
  #file: ChosenFile<ChatGptConversations>

  constructor(path: string | null) {
    this.#file = new ChosenFile(path, (path) =>
      readChatGptConversations(path).catch((cause) => {
        // Refusals with their own message pass unchanged. Anything else, such as the SyntaxError
        // from a JSON file that was cut off, becomes one general message and is kept as the cause.
        if (cause instanceof ProductError) throw cause
        throw new ProductError(
          'validation-failed',
          'Could not read this ChatGPT export. Choose the original export ZIP or conversations.json file.',
          {},
          { cause },
        )
      }),
    )
  }

  async inspect(): Promise<ConversationImportSource> {
    const description = {
      sourceId: 'chatgpt-export',
      displayName: importSourceNames['chatgpt-export'],
    }
    if (await this.#file.load()) {
      return {
        ...description,
        status: 'available',
        message: 'Choose conversations to preview and import.',
      }
    }
    // No content has two reasons: a path is known but couldn't be read, or none was ever chosen.
    return {
      ...description,
      status: 'unavailable',
      message: this.#file.isChosen
        ? 'The selected export is no longer readable. Choose the ChatGPT export again.'
        : 'Choose your ChatGPT data export ZIP or conversations.json file.',
    }
  }

  selectFile(path: string) {
    // When reading fails, this rejects and the last good export remains in use.
    return this.#file.select(path)
  }

  refresh() {
    return this.#file.refresh()
  }

  async listContainers() {
    const content = await this.#file.load()
    const refreshedAt = new Date().toISOString()
    if (!content) return { items: [], discoveredConversationCount: 0, refreshedAt }
    // Skipped records appear only in the warning. Of 10 records with different ids, 2 of them
    // unsupported, both counts below say 8.
    const { skippedCount } = content
    const candidates = candidatesOf(content)
    // The latest activity is found by sorting the times as text, which needs them all in the same
    // ISO form. An export with an empty array has no candidates, so the time of this answer stands
    // in.
    return {
      items: [
        {
          sourceId: 'chatgpt-export',
          containerId: 'chatgpt-conversations',
          providerLabel: 'ChatGPT',
          name: 'ChatGPT conversations',
          recentActivityAt:
            candidates
              .map(({ lastActivityAt }) => lastActivityAt)
              .sort()
              .at(-1) ?? refreshedAt,
          eligibleConversationCount: candidates.length,
          parsingWarning:
            skippedCount > 0
              ? `${skippedCount} unsupported conversation records were skipped.`
              : null,
        },
      ],
      discoveredConversationCount: candidates.length,
      refreshedAt,
    }
  }

  async list(query: ImportCandidateQuery) {
    const content = await this.#file.load()
    if (query.sourceId !== 'chatgpt-export') {
      throw new ProductError('validation-failed', 'Wrong conversation source.')
    }
    // Without an export this gives a page of nothing, whereas extract throws.
    return pageImportCandidates(content ? candidatesOf(content) : [], query)
  }

  async extract(externalConversationId: string): Promise<ExtractedConversation> {
    const source = await this.inspect()
    const content = await this.#file.load()
    // The key is the hashed id that the candidate carries, not the id in the export. A missing
    // export and an unknown id lead to the same error.
    const conversation = content?.conversations.get(externalConversationId)
    if (!conversation) {
      throw new ProductError(
        'not-found',
        'This conversation is not in the selected export. Choose the export again.',
      )
    }
    // The rest holds the three record counts, which go into the result as they are.
    const { messages, isLimited, ...counts } = readChatGptBranch(conversation)
    // The messages enter the result only through requireConversation, where a branch without a
    // user message is refused. Partial means that some content other than text was left out.
    return {
      source,
      candidate: conversation.candidate,
      ...counts,
      ...requireConversation(messages, 'conversation'),
      omissions: isLimited ? ['unsupported-content'] : [],
      extractionStatus: isLimited ? 'partial' : 'complete',
      attachmentReferencesLimited: isLimited,
    }
  }
}

function candidatesOf({ conversations }: ChatGptConversations) {
  // Hands out the candidates without the raw records, which can be large.
  return [...conversations.values()].map(({ candidate }) => candidate)
}
