import type { MemoryDocument } from '../../../shared/memory/memoryDocument.ts'
import { LongWork } from '../../../shared/node/LongWork.ts'
import { sha256Hex } from '../../../shared/node/sha256Hex.ts'
import type { MailThread } from '../../../shared/records/emailTriage.ts'
import type { ObligationLedgerPage } from '../../../shared/records/tasks.ts'
import { prioritySchema } from '../../../shared/records/workingPicture.ts'
import type { MemoryRepository } from '../../../workspace/repository/MemoryRepository.ts'
import type { ContextBlocks } from './contextBlocks.ts'
import { permittedTasks } from './permittedTasks.ts'
import { TextMatches } from './TextMatches.ts'
import { threadKeywords } from './threadKeywords.ts'

interface Needs {
  memory: Pick<MemoryRepository, 'list' | 'readByBatch' | 'readWhole'>
  /** The first page of the open tasks. */
  tasks(): Promise<ObligationLedgerPage>
}

/** A memory on which judgments may lean. */
interface Candidate {
  id: string
  number: number
  boost: number
  /** Of what a prompt shows of it; null for what changes all day. */
  digest: string | null
}

/** All memories, as they were prepared for choosing. */
interface Prepared {
  matches: TextMatches
  candidates: Candidate[]
}

interface Choice {
  documentIds: string[]
  /** Another one when the memories have changed that count for the thread. */
  revision: string
}

const keptMs = 5 * 60_000
const mostDocuments = 12
const shownText = 4000
const importantPath = /preferences|strategy|now\.md|instructions/i

/**
 * Finds what the user's memory says about the people and subjects of a thread. The texts are kept while
 * mail is checked: thousands of them take more than 100 MB, and a few seconds to be read anew.
 */
export class EmailContextSelector {
  #needs: Needs
  #matches = new TextMatches()
  /** By the id of each memory. */
  #digests = new Map<string, string | null>()
  #preparing: Promise<Prepared> | undefined
  #forgetting: NodeJS.Timeout | undefined

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** Reads what has changed in the memory since the last time. */
  prepare(): Promise<Prepared> {
    clearTimeout(this.#forgetting)
    this.#preparing ??= this.#prepare().finally(() => {
      this.#preparing = undefined
      this.#forgetting = setTimeout(() => this.forget(), keptMs).unref()
    })
    return this.#preparing
  }

  /** Whoever is still choosing goes on with what was prepared. */
  forget() {
    clearTimeout(this.#forgetting)
    this.#matches = new TextMatches()
  }

  /** The best memories for somebody's keywords, see `threadKeywords`. */
  select(keywords: readonly string[], { matches, candidates }: Prepared): Choice {
    const scores = new Uint16Array(matches.count)
    for (const keyword of keywords) for (const found of matches.find(keyword)) scores[found]!++
    const best: (Candidate & { score: number })[] = []
    for (const candidate of candidates) {
      const score = scores[candidate.number]! + candidate.boost
      if (score <= (best.length < mostDocuments ? 0 : best.at(-1)!.score)) continue
      const place = best.findIndex((other) => other.score < score)
      best.splice(place < 0 ? best.length : place, 0, { ...candidate, score })
      best.length = Math.min(best.length, mostDocuments)
    }
    // Without the last one: what changes all day may take its place or give it back.
    const lasting = best.filter(({ digest }) => digest !== null).slice(0, mostDocuments - 1)
    const digests = lasting.map(({ digest }) => digest).sort()
    return {
      documentIds: best.map(({ id }) => id),
      revision: sha256Hex(JSON.stringify(digests)),
    }
  }

  /** What a prompt says of these threads: the chosen memories and the open tasks. */
  async contextOf(choices: readonly Choice[]): Promise<ContextBlocks[]> {
    const { memory, tasks } = this.#needs
    const wanted = new Set(choices.flatMap(({ documentIds }) => documentIds))
    const documents = (await memory.list()).filter(({ id }) => wanted.has(id))
    const [whole, openTasks] = await Promise.all([memory.readWhole(documents), tasks()])
    const blocks = new Map(
      whole.flatMap((document) => {
        const shown = workingPictureContext(document)
        return shown ? [[document.id, blockOf(shown)] as const] : []
      }),
    )
    const taskBlock = permittedTasks(openTasks)
    return choices.map(({ documentIds }) => ({
      blocks: [...documentIds.flatMap((id) => blocks.get(id) ?? []), taskBlock],
    }))
  }

  async context(threads: readonly MailThread[]): Promise<ContextBlocks> {
    const choice = this.select(threadKeywords(threads), await this.prepare())
    return (await this.contextOf([choice]))[0]!
  }

  async #prepare() {
    const { memory } = this.#needs
    const documents = (await memory.list()).filter(
      ({ frontmatter }) => frontmatter.recordRole !== 'obligation',
    )
    if (this.#matches.isWorn) this.#matches = new TextMatches()
    const matches = this.#matches
    matches.keepOnly(new Set(documents.map(({ id }) => id)))
    const work = new LongWork()
    const changed = documents.filter(({ id, revision }) => !matches.has(id, revision))
    for await (const batch of memory.readByBatch(changed)) {
      for (const document of batch) {
        const { id, revision, title, path } = document
        const shown = workingPictureContext(document)
        const text = shown ? `${title}\n${shown.markdown}` : ''
        await matches.set(id, revision, text, work)
        const isOfTheDay = /(^|\/)now\.md$/i.test(path)
        if (shown) this.#digests.set(id, isOfTheDay ? null : sha256Hex(blockOf(shown)))
        else this.#digests.delete(id)
      }
    }
    const candidates = documents.flatMap(({ id, path }): Candidate[] => {
      const [number, digest] = [matches.numberOf(id), this.#digests.get(id)]
      // One that can't be read now says nothing.
      if (number === undefined || digest === undefined) return []
      return [{ id, number, boost: importantPath.test(path) ? 5 : 0, digest }]
    })
    return { matches, candidates }
  }
}

function blockOf({ title, markdown }: Pick<MemoryDocument, 'title' | 'markdown'>) {
  return `${title}\n${markdown.slice(0, shownText)}`
}

/** Of the priorities only what the user has set: the others come from mail, too. */
function workingPictureContext(document: MemoryDocument): MemoryDocument | null {
  const { workingPicture, picture } = document.frontmatter
  if (workingPicture !== true) return document
  const { data } = prioritySchema
    .array()
    .safeParse((picture as { priorities?: unknown })?.priorities)
  if (!data) return document
  const own = data.filter(({ pinned, origin }) => pinned || origin === 'user')
  if (own.length === 0) return null
  const markdown = own
    .sort((a, b) => (a.id < b.id ? -1 : 1))
    .map(({ title, reason, nextAction }) => `### ${title}\n${reason}\nNext action: ${nextAction}`)
    .join('\n\n')
  return { ...document, markdown }
}
