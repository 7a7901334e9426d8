/*
 * Picks documents from memory and joins the beginning of each into one text. Paths are filtered
 * before anything is read, so only candidates are loaded. Documents about the user count by path
 * alone, others only when their text holds a sender's name.
 */
import type { IndexedDocument, MemoryDocument } from '../shared/memory/memoryDocument.ts'
import type { LinkedInThreadEvidence } from '../shared/records/linkedIn.ts'
import type { MemoryRepository } from '../workspace/repository/MemoryRepository.ts'

const aboutUser = /preferences|profile/i
const mostShown = 3000
const mostPreferences = 8
const mostOfContext = 12

/** What the user's memory says of themselves and of the people who write to them. */
export class LinkedInMemory {
  #memory: Pick<MemoryRepository, 'list' | 'readWhole' | 'readByBatch'>

  constructor(memory: Pick<MemoryRepository, 'list' | 'readWhole' | 'readByBatch'>) {
    this.#memory = memory
  }

  async preferences() {
    const found = (await this.#memory.list()).filter(isAboutUser).slice(0, mostPreferences)
    return asText(await this.#memory.readWhole(found))
  }

  async contextOf({ messages }: LinkedInThreadEvidence) {
    const senders = messages
      .filter(({ direction }) => direction === 'incoming')
      .map(({ sender }) => sender.toLowerCase())
    const names = [...new Set(senders)]
    // Without incoming messages there are no names, and the people's documents are not read at
    // all.
    const mayMatter = (document: IndexedDocument) =>
      isAboutUser(document) || (names.length > 0 && document.path.startsWith('People/'))
    const found: MemoryDocument[] = []
    const candidates = (await this.#memory.list()).filter(mayMatter)
    for await (const batch of this.#memory.readByBatch(candidates)) {
      for (const document of batch) {
        const text = document.markdown.toLowerCase()
        if (isAboutUser(document) || names.some((name) => text.includes(name))) found.push(document)
      }
      // Tested once per batch, so 10 found and 5 more make 15; the cut to 12 follows below.
      if (found.length >= mostOfContext) break
    }
    return asText(found.slice(0, mostOfContext))
  }
}

const isAboutUser = ({ path }: Pick<IndexedDocument, 'path'>) => aboutUser.test(path)

/**
 * Each document gives at most 3000 characters, and no documents give an empty text.
 */
function asText(documents: MemoryDocument[]) {
  return documents.map(({ markdown }) => markdown.slice(0, mostShown)).join('\n\n')
}
