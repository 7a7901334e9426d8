import type { MemoryDocument } from '../../shared/memory/memoryDocument.ts'
import { hasEmptyWikiLink } from '../../shared/memory/wikiLinks.ts'

export interface Heading {
  /** Without its marks. */
  text: string
  /** The number of marks, from 1 to 3. */
  rank: number
  /** The place after its line. */
  end: number
}

interface TextFacts {
  headings: Heading[]
  meetingIds: string[]
  hasEmptyLink: boolean
}

const known = new WeakMap<MemoryDocument, TextFacts>()

/**
 * What takes a look at the whole text. It is kept as long as the document: a scan follows every
 * repair, and the user waits for it.
 */
export function textFacts(document: MemoryDocument) {
  const { markdown } = document
  const facts = known.get(document) ?? {
    headings: findHeadings(markdown),
    meetingIds: findMeetingIds(markdown),
    hasEmptyLink: hasEmptyWikiLink(markdown),
  }
  known.set(document, facts)
  return facts
}

/** The same for texts that differ only in line ends and in the white space at the end of lines. */
export function normalizedText(text: string) {
  // Without the look back, a long row of spaces would be searched from each of them.
  const spacesAtLineEnd = /(?<![ \t])[ \t]+$/gm
  return text.replaceAll('\r\n', '\n').trim().replace(spacesAtLineEnd, '')
}

/** The lines below a heading, up to the next of rank 2. */
export function sectionBelow({ markdown }: MemoryDocument, heading: Heading) {
  return markdown.slice(heading.end).split(/^##[ \t]/m, 1)[0]!
}

function findHeadings(markdown: string) {
  const headings: Heading[] = []
  let at = markdown.indexOf('#')
  while (at !== -1) {
    const lineEnd = markdown.indexOf('\n', at)
    const end = lineEnd === -1 ? markdown.length : lineEnd
    const isLineStart = at === 0 || markdown[at - 1] === '\n'
    const match = isLineStart && /^(#{1,3})[ \t]+(.*)/.exec(markdown.slice(at, end))
    if (match) headings.push({ text: match[2]!.trim(), rank: match[1]!.length, end })
    at = markdown.indexOf('#', end)
  }
  return headings
}

/** The meetings whose lines stand in a journal. */
function findMeetingIds(markdown: string) {
  if (!markdown.includes('<!--')) return []
  return Array.from(markdown.matchAll(/<!--\s*meeting:([^\s<>]+)\s*-->/g), ([, id]) => id!)
}
