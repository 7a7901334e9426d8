import { cutText } from './cutText.ts'
import { firstText } from './documentRoles.ts'
import type {
  Frontmatter,
  MemoryDocument,
  MemorySummary,
  ProjectSummary,
} from './memoryDocument.ts'

const longestTitle = 500
const longestPreview = 320
const longestStatus = 240

export function documentTitle(path: string, frontmatter: Frontmatter, body: string) {
  const heading = /^#[^\S\n]+(.*)/m.exec(body)?.[1]?.trim()
  const fileName = path.slice(path.lastIndexOf('/') + 1)
  const title =
    firstText(frontmatter, ['title']) || heading || fileName.replace(/\.md$/i, '') || fileName
  // A longer one would make the whole list that holds this document invalid.
  return cutText(title, longestTitle)
}

/** The beginning of a Markdown text as plain words. */
export function memoryPreview(markdown: string) {
  // Lists show thousands of previews. A short piece gives the same words as the whole, unless a
  // code block, a comment or a link reaches past its end.
  const piece = markdown.slice(0, 512)
  if (!/```|<!--|\[[^\]]*$|\](?:\([^)]*)?$/.test(piece)) {
    const words = plainWords(piece)
    if (words.length > longestPreview + 10) return cutText(words, longestPreview)
  }
  return cutText(plainWords(markdown.slice(0, 8192)), longestPreview)
}

/** A Markdown text as plain words, without its blocks of code. */
export function plainWords(markdown: string) {
  return markdown
    .replace(/```[\s\S]*?```|<!--[\s\S]*?-->/g, ' ')
    .replace(/!\[[^\]]*\]\([^)]*\)/g, ' ')
    .replace(/\[([^[\]]*)\]\([^)]*\)/g, '$1')
    .replace(/!?\[\[([^\]|]+)(?:\|([^\]]+))?\]\]/g, (_, target, alias) => alias ?? target)
    .replace(/^[ \t|:-]+$/gm, '')
    .replace(/^\|.*/gm, (row) => row.replaceAll('|', ' '))
    .replace(/^[\s#>*+-]+(?:\[[ x]\]\s)?/gim, '')
    .replace(/[*_`~]/g, '')
    .replace(unevenSpace, ' ')
    .trim()
}

/** All but single spaces: to replace those by themselves takes as long as everything else here. */
const unevenSpace = /\s{2,}|[^\S ]/g

/** The status and the next step that a project page states, in its front matter or in a section. */
export function memoryStatusSummary({
  frontmatter,
  markdown,
}: Pick<MemoryDocument, 'frontmatter' | 'markdown'>): ProjectSummary {
  const lines = markdown
    .slice(0, 32_768)
    .replace(/```[\s\S]*?```/g, '')
    .split(/\r?\n/)
  const summary = (fields: string[], headings: string[]) => {
    const text = firstText(frontmatter, fields)
    return (
      (text && cutText(memoryPreview(text), longestStatus)) ||
      cutText(memoryPreview(sectionText(lines, headings)), longestStatus)
    )
  }
  const status = summary(
    ['status_summary', 'statusSummary'],
    ['status', 'current status', 'status / now', 'now'],
  )
  const nextStep = summary(
    ['next_step', 'nextStep', 'next_action'],
    ['next step', 'next steps', 'next action', 'next actions'],
  )
  return { ...(status && { status }), ...(nextStep && { nextStep }) }
}

/** The first paragraph below the first of these headings. */
function sectionText(lines: string[], headings: string[]) {
  const start = lines.findIndex((line) => {
    const heading = /^#{1,6}\s+(.*)$/.exec(line)?.[1]
    return heading !== undefined && headings.includes(heading.replace(/[\s#]+$/, '').toLowerCase())
  })
  if (start === -1) return ''
  const taken: string[] = []
  for (const line of lines.slice(start + 1)) {
    if (/^#{1,6}\s/.test(line) || (!line.trim() && taken.length)) break
    if (line.trim()) taken.push(line)
  }
  return taken.join(' ')
}

/** The form in which lists carry a document. */
export function toMemorySummary(document: MemoryDocument): MemorySummary {
  const { markdown, createdAt, updatedAt, ...described } = document
  return {
    ...described,
    preview: memoryPreview(markdown),
    ...(document.kind === 'project' && { projectSummary: memoryStatusSummary(document) }),
    ...(createdAt && { createdAt }),
    ...(updatedAt && { updatedAt }),
  }
}
