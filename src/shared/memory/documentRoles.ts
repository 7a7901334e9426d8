import { frontmatterType } from './classifyMemoryDocument.ts'
import {
  type ArtifactRole,
  artifactRoleSchema,
  type Frontmatter,
  type MemoryDocument,
  type MemoryKind,
  type MemoryLifecycle,
  type MemoryRecordRole,
  memoryLifecycleSchema,
  memoryRecordRoleSchema,
} from './memoryDocument.ts'

type Described = Pick<MemoryDocument, 'path' | 'frontmatter' | 'markdown'>

/** Fields by which commitments were told apart before documents named their role. */
const legacyCommitmentKeys = [
  'owed_by_me',
  'owed_to_me',
  'owed_by_diri',
  'owed_to_diri',
  'commitments',
  'commitment',
  'due',
  'followUpDate',
  'follow_up',
]

const commitmentHeading = /^##\s+(commitments?|follow[- ]?ups?|what i owe|owed to me)\b/im

/** What the document is about. Only an explicit role makes a task (an obligation). */
export function memoryRecordRole(document: Described): MemoryRecordRole | undefined {
  const { frontmatter, markdown } = document
  const declared = frontmatter.recordRole ?? frontmatter.memoryRole
  const role = memoryRecordRoleSchema.options.find((option) => option === declared)
  if (role) return role
  const type = frontmatterType(frontmatter)
  const path = document.path.toLowerCase()
  if (type === 'decision' || /(^|\/)decisions?(\/|\.md$)/.test(path)) return 'decision'
  if (type === 'commitment' || legacyCommitmentKeys.some((key) => Object.hasOwn(frontmatter, key)))
    return 'commitment'
  if (commitmentHeading.test(markdown)) return 'commitment'
  if (['reference', 'source'].includes(type)) return 'reference'
  if (/(^|\/)(references?|sources?|content)(\/|$)/.test(path)) return 'reference'
  if (['plan', 'weekly', 'monthly', 'quarterly'].includes(type)) return 'planning'
  if (/(^|\/)(weekly|monthly|quarterly|plans?|routines?)(\/|$)/.test(path)) return 'planning'
  return undefined
}

/** Whether the document records a decision, be it in a section of its text. */
export function isDecision(document: Described) {
  return (
    memoryRecordRole(document) === 'decision' ||
    document.frontmatter.decision === true ||
    /^##[^\S\n]+decisions?[^\S\n]*$/im.test(document.markdown)
  )
}

/** Whether such front matter makes a task, or gives its document the fields of one. */
export function declaresTask(frontmatter: Frontmatter = {}) {
  return frontmatter.recordRole === 'obligation' || Object.hasOwn(frontmatter, 'obligation')
}

/** Whether such front matter is that of the Priorities note. */
export function isWorkingPictureNote({ workingPicture, recordRole }: Frontmatter) {
  return workingPicture === true && recordRole === 'planning'
}

export function memoryLifecycle({ frontmatter }: Pick<Described, 'frontmatter'>): MemoryLifecycle {
  const declared = memoryLifecycleSchema.options.find((option) => option === frontmatter.lifecycle)
  if (declared) return declared
  const { status } = frontmatter
  const isClosed =
    typeof status === 'string' &&
    ['archived', 'closed', 'cancelled', 'canceled'].includes(status.trim().toLowerCase())
  return frontmatter.archived === true || isClosed ? 'archived' : 'active'
}

/** A finalized meeting is a record of what was said: nobody rewrites it. */
export function isFinalizedMeeting(kind: MemoryKind, { status, finalized }: Frontmatter) {
  return kind === 'meeting' && (status === 'finalized' || finalized === true)
}

/** Whether the author means links to documents that are still to be written. */
export function isProspective({ frontmatter }: Pick<Described, 'frontmatter'>) {
  return frontmatter.linkPolicy === 'prospective' || frontmatter.prospectiveLinks === true
}

/** Where the user describes the current state in words. */
export const narrativeStatusFields = ['narrativeStatus', 'statusNarrative', 'currentState']

/** How the user describes the current state in words. */
export function narrativeStatus({ frontmatter }: Pick<Described, 'frontmatter'>) {
  return firstText(frontmatter, narrativeStatusFields)
}

/** The first of the fields that holds more than white space, trimmed. */
export function firstText(frontmatter: Frontmatter, keys: string[]) {
  for (const key of keys) {
    const value = frontmatter[key]
    if (typeof value === 'string' && value.trim()) return value.trim()
  }
  return undefined
}

/** Whether a document is a note about a source: the text of one, and no memory of its own. */
export function isSourceNote({ path, frontmatter }: Pick<MemoryDocument, 'path' | 'frontmatter'>) {
  return classifyArtifactRole(path, frontmatter) === 'source'
}

/** Whether a document is memory proper or stands for something else. */
export function classifyArtifactRole(path: string, frontmatter: Frontmatter): ArtifactRole {
  const declared = artifactRoleSchema.options.find((role) => role === frontmatter.artifactRole)
  if (declared) return declared
  const lowerPath = path.replaceAll('\\', '/').toLowerCase()
  const name = lowerPath.slice(lowerPath.lastIndexOf('/') + 1)
  const type = frontmatterType(frontmatter)
  if (name.endsWith('.base')) return 'view-definition'
  if (name === 'claude.md' || name === 'agents.md' || type === 'instruction') return 'instruction'
  if (/^(protocol|system[-_ ]?prompt|instructions?)\.md$/.test(name)) return 'instruction'
  if (name.includes('template') || type === 'template') return 'template'
  if (['moc.md', 'readme.md'].includes(name) || ['moc', 'index'].includes(type)) return 'navigation'
  if (name === 'now.md' || type === 'status' || type === 'summary') return 'summary'
  if (type === 'source' || name.endsWith('.source.md') || /(^|\/)sources\//.test(lowerPath))
    return 'source'
  return 'canonical'
}
