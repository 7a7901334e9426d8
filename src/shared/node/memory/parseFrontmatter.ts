import { readFrontmatter } from '../../memory/frontmatter.ts'
import type { Frontmatter, FrontmatterDiagnostic } from '../../memory/memoryDocument.ts'
import { extractWikiLinks } from '../../memory/wikiLinks.ts'
import { sha256Hex } from '../sha256Hex.ts'

export interface ParsedFrontmatter {
  frontmatter: Frontmatter
  /** The text after the front matter. */
  body: string
  /** The link targets of the body. */
  links: string[]
  /** The digest of the whole text. */
  revision: string
  diagnostics: FrontmatterDiagnostic[]
  /** False when writing the front matter anew would lose some of what the user wrote there. */
  complete: boolean
}

type CachedParse = Omit<ParsedFrontmatter, 'body'> & { bodyOffset: number }

const maximumSightings = 512
const maximumEntries = 256
const maximumTotalSize = 4_194_304
const maximumEntrySize = 524_288

const sightings = new Set<string>()
const entries = new Map<string, { parse: CachedParse; size: number }>()
let totalSize = 0

/** Reads the whole text of a memory file. Bad front matter is no failure: see the diagnostics. */
export function parseFrontmatter(text: string): ParsedFrontmatter {
  const revision = sha256Hex(text)
  const entry = entries.get(revision)
  if (entry) {
    entries.delete(revision)
    entries.set(revision, entry)
    return withBody(structuredClone(entry.parse), text)
  }
  const reading = readFrontmatter(text)
  const parse = { ...reading, links: extractWikiLinks(text.slice(reading.bodyOffset)), revision }
  // Opening a memory reads every text once. Only a text that comes again is worth its memory.
  if (sightings.delete(revision)) remember(parse)
  sightings.add(revision)
  if (sightings.size > maximumSightings) forgetOldest(sightings)
  return withBody(parse, text)
}

function withBody({ bodyOffset, ...parse }: CachedParse, text: string) {
  return { ...parse, body: text.slice(bodyOffset) }
}

function remember(parse: CachedParse) {
  const size = 256 + 2 * JSON.stringify(parse).length
  if (size > maximumEntrySize) return
  // Callers may change what they receive, so the cache keeps a copy of its own.
  entries.set(parse.revision, { parse: structuredClone(parse), size })
  totalSize += size
  while (entries.size > maximumEntries || totalSize > maximumTotalSize)
    totalSize -= forgetOldest(entries)![1].size
}

/** Maps and sets keep the order in which their members were last put in. */
function forgetOldest<T>(collection: {
  entries(): Iterator<[string, T]>
  delete(key: string): boolean
}) {
  const oldest = collection.entries().next().value as [string, T] | undefined
  if (oldest) collection.delete(oldest[0])
  return oldest
}
