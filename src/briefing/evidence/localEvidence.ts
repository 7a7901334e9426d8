import { compareTexts } from '../../shared/compareTexts.ts'
import { cutText } from '../../shared/memory/cutText.ts'
import { memoryLifecycle } from '../../shared/memory/documentRoles.ts'
import type {
  Frontmatter,
  IndexedDocument,
  MemoryDocument,
} from '../../shared/memory/memoryDocument.ts'
import type { BriefingEvidenceKind } from '../../shared/records/briefing.ts'
import type { ObligationView } from '../../shared/records/tasks.ts'
import { readBriefingEvidence } from './briefingEvidence.ts'

const mostDocuments = 200
const mostTasks = 20
const longestExcerpt = 2000
/** A document's id may be longer than that of evidence, with its prefix. */
const longestName = 190

/** The documents that changed last, without tasks, instructions and what Tavrin sums up itself. */
export function documentsToCite(documents: readonly IndexedDocument[]) {
  return documents
    .filter(({ kind }) => kind !== 'instruction')
    .filter(({ frontmatter }) => !isTask(frontmatter) && !isOwnSummary(frontmatter))
    .sort((one, other) => compareTexts(other.updatedAt ?? '', one.updatedAt ?? ''))
    .slice(0, mostDocuments)
}

export function memoryEvidence(document: MemoryDocument, now: string) {
  const { id, revision, title, updatedAt, createdAt } = document
  return readBriefingEvidence({
    evidenceId: `memory-${id.slice(0, longestName)}`,
    kind: kindOf(document),
    label: cutText(title, 240),
    timestamp: updatedAt ?? createdAt ?? now,
    excerpt: memoryEvidenceExcerpt(document),
    opaqueReference: `memory:${id}:${revision}`,
  })
}

export function taskEvidence(tasks: readonly ObligationView[]) {
  return tasks.slice(0, mostTasks).map(({ obligationId, updatedAt, text, revision }) =>
    readBriefingEvidence({
      evidenceId: `obligation-${obligationId.slice(0, longestName - 5)}`,
      kind: 'obligation',
      label: 'Task',
      timestamp: updatedAt,
      excerpt: cutText(text, longestExcerpt),
      opaqueReference: `obligation:${obligationId}:${revision}`,
    }),
  )
}

function isTask({ recordRole }: Frontmatter) {
  return recordRole === 'obligation'
}

/**
 * The priorities and the page of the day name the meetings, and change with each briefing: they would
 * have every brief written anew, for ever.
 */
function isOwnSummary(frontmatter: Frontmatter) {
  return frontmatter.workingPicture === true || memoryLifecycle({ frontmatter }) === 'generated'
}

function kindOf({ kind, path }: MemoryDocument): BriefingEvidenceKind {
  if (kind === 'meeting') return 'meeting-note'
  return path.toLowerCase().includes('transcript') ? 'transcript' : 'memory'
}

/** Who somebody is comes first, then with what they are connected, then the text. */
function memoryEvidenceExcerpt({
  frontmatter,
  markdown,
  links,
}: Pick<MemoryDocument, 'frontmatter' | 'markdown' | 'links'>) {
  const identity = Object.entries(frontmatter)
    .filter(([key]) => identityFields.has(key.toLowerCase().replace(/[^a-z]/g, '')))
    .map(([key, value]) => `${key}: ${JSON.stringify(value)}`)
    .join('\n')
  const related = links.length ? `Related memory: ${links.slice(0, 20).join(', ')}` : ''
  // A long text needs no look to its end for the few words that are kept.
  const body = markdown
    .slice(0, 10 * longestExcerpt)
    .replace(/\s+/g, ' ')
    .trim()
  const parts = [cutText(identity, 1000), related, body].filter(Boolean)
  return cutText(parts.join('\n'), longestExcerpt)
}

const identityFields = new Set(
  'aliases company email emails employer linkedin linkedinurl organization role title website'.split(
    ' ',
  ),
)
