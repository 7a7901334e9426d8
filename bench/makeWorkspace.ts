import { mkdirSync, utimesSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { renderFrontmatterDocument } from '../src/shared/memory/frontmatter.ts'
import type { MemoryCollection, MemoryKind } from '../src/shared/memory/memoryDocument.ts'
import { memoryRoot } from '../src/shared/memory/workspaceLayout.ts'
import { defaultCommunicationStyle } from '../src/shared/records/defaultCommunicationStyle.ts'
import { createWorkspace } from '../src/workspace/createWorkspace.ts'
import { writeManifest } from '../src/workspace/workspaceTemplate.ts'

/**
 * Makes a workspace as it is after years of use, with 6 kB a document: most are short, some very long,
 * all are linked, and a fifth was written with other programs. The documents are the same every time.
 * Gives their titles.
 */
export async function makeWorkspace(root: string, count: number) {
  const manifest = await createWorkspace(root, {
    executiveName: 'Ada',
    tavrinName: 'Tavrin',
    timezone: 'Europe/Berlin',
    communication: { ...defaultCommunicationStyle },
    storageClassification: 'local',
  })
  await writeManifest(root, {
    ...manifest,
    collections: [...manifest.collections, ...ownCollections],
  })

  const random = makeRandom(1)
  const text = new TextSource(random)
  const titles = Array.from({ length: count }, () => capitalized(text.words(3)))
  // Few documents are mentioned everywhere, most hardly ever.
  const someTitle = () => titles[Math.floor(random() ** 2 * count)]!
  for (const [index, title] of titles.entries()) {
    const [folder, kind] = places[index % places.length]!
    const created = new Date(Date.UTC(2019, 0, 1) + (index / count) * 6 * 365 * 86_400_000)
    const day = created.toISOString().slice(0, 10)
    const body = `# ${title}\n\n${text.paragraphs(documentLength(random), someTitle)}`
    const tags = [text.words(1), text.words(1)]
    const path = join(root, memoryRoot, folder, day.slice(0, 4), `${title} ${index}.md`)
    mkdirSync(dirname(path), { recursive: true })
    // Nobody writes a whole memory in one moment, and what is new is looked through for tasks.
    const write = (text: string) => {
      writeFileSync(path, text)
      utimesSync(path, created, created)
    }
    if (index % 5 === 0) {
      write(`---\ntags: [${tags.join(', ')}]\ncreated: ${day}\n---\n${body}`)
      continue
    }
    const frontmatter = {
      id: `document-${index}`,
      type: kind,
      schemaVersion: 1,
      title,
      tags,
      status: 'active',
      people: [`document-${Math.floor(random() * count)}`],
      createdAt: created.toISOString(),
      updatedAt: created.toISOString(),
    }
    write(renderFrontmatterDocument(frontmatter, body))
  }
  return titles
}

const places: [folder: string, kind: MemoryKind][] = [
  ['Meetings', 'meeting'],
  ['Notes', 'note'],
  ['People', 'person'],
  ['Notes/Clients', 'note'],
  ['Meetings', 'meeting'],
  ['Journal', 'journal'],
  ['Projects', 'project'],
  ['Notes/Reading', 'note'],
  ['Sources', 'note'],
]

const ownCollections = ['Clients', 'Reading'].map((label, index): MemoryCollection => {
  const id = label.toLowerCase()
  const place = { paths: [`Notes/${label}`], tags: [id], matchKinds: [] }
  return {
    id,
    label,
    color: 'rose',
    semanticRole: 'note',
    ...place,
    order: 10 + index,
    system: false,
  }
})

/** Text in which few words come all the time and most only once, as in every language. */
class TextSource {
  #random: () => number

  constructor(random: () => number) {
    this.#random = random
  }

  words(count: number) {
    return Array.from({ length: count }, () => this.#word()).join(' ')
  }

  paragraphs(length: number, someTitle: () => string) {
    let text = ''
    while (text.length < length) {
      const chance = this.#random()
      if (chance < 0.1) text += `## ${capitalized(this.words(3))}\n\n`
      else if (chance < 0.3) text += `- ${this.words(8)} [[${someTitle()}]]\n\n`
      else text += `${this.#sentence()} ${this.#sentence()} ${this.#sentence()}\n\n`
    }
    return text
  }

  #sentence() {
    return `${capitalized(this.words(5 + Math.floor(this.#random() * 20)))}.`
  }

  #word() {
    const rank = Math.floor(10 * ((1 - this.#random()) ** -2 - 1))
    if (rank < 20) return syllable(rank)
    let word = ''
    let last = 0
    // The frequent words are the short ones.
    for (let rest = rank; word.length < 4 || rest; rest = Math.floor(rest / syllableCount)) {
      last = (rest + 37 * last) % syllableCount
      word += syllable(last)
    }
    return word
  }
}

const beginnings = 'bcdfghjklmnprstvw'
const endings = ['a', 'en', 'o', 'is', 'e', 'ar', 'u', 'in', 'i', 'or', 'an', 'es', 'on', 'er']
const syllableCount = beginnings.length * endings.length

function syllable(number: number) {
  return beginnings[number % beginnings.length]! + endings[number % endings.length]!
}

function capitalized(words: string) {
  return words[0]!.toUpperCase() + words.slice(1)
}

/** Most documents have about 3,500 letters, the average one 6,000. */
function documentLength(random: () => number) {
  const normal = Math.sqrt(-2 * Math.log(1 - random())) * Math.cos(2 * Math.PI * random())
  return 3500 * Math.exp(1.04 * normal)
}

/** Numbers from 0 up to 1 that look random and are the same every time. */
function makeRandom(seed: number) {
  let state = seed
  return () => {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0
    return state / 2 ** 32
  }
}
