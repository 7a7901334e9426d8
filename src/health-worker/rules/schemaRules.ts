/*
 * Checks the frontmatter of one document and turns what it finds into proposals. Parser problems
 * are handed in and mapped one to one, while the form of known date and list fields is tested here
 * against the parsed values. Both functions return an empty array when nothing is wrong, and
 * neither sets a `fixId`, so their proposals name no repair.
 */
import type { FrontmatterDiagnostic, MemoryDocument } from '../../shared/memory/memoryDocument.ts'
import { calendarDateSchema } from '../../shared/records/scalars.ts'
import { evidence, type Proposal } from './buildFinding.ts'

export function frontmatterRule(
  document: MemoryDocument,
  problems: FrontmatterDiagnostic[],
): Proposal[] {
  return problems.map(({ message, line }) => ({
    ruleId: 'memory.frontmatter.invalid',
    title: 'Frontmatter cannot be parsed reliably',
    explanation:
      'The Markdown body remains readable, but structured fields cannot be trusted until the YAML error is corrected.',
    subjects: [document],
    evidence: [
      evidence('frontmatter', document.path, line ? `line ${line}` : 'frontmatter', message),
    ],
    key: message,
  }))
}

const dateFields = ['date', 'due', 'followUpDate']
const listFields = ['people', 'projects', 'relationships', 'attendees', 'tags']

/** Whether the fields that the system reads have a form that it can read. */
export function schemaRules(document: MemoryDocument): Proposal[] {
  const { frontmatter, path } = document
  const proposals: Proposal[] = []
  for (const field of dateFields) {
    const value = frontmatter[field]
    // An unfilled field passes before the schema sees it, so `due:` or `due: "  "` is no finding,
    // while `due: soon` is one.
    if (isEmpty(value) || calendarDateSchema.safeParse(value).success) continue
    // A value that is no string is shown by its type alone: `due: 7` gives the evidence "number".
    const text = typeof value === 'string' ? value : typeof value
    proposals.push({
      ruleId: 'memory.schema.invalid-date',
      title: 'Known date field is invalid',
      explanation: `${field} must contain a real ISO calendar date.`,
      subjects: [document],
      evidence: [evidence('frontmatter', path, field, text)],
      key: field,
    })
  }
  for (const field of listFields) {
    const value = frontmatter[field]
    // A lone value is checked as a list of one, so `tags: work` and `tags: [work]` both pass.
    // `tags: [work, 3]` fails on its second item, and its evidence then reads "object", the
    // `typeof` of an array.
    const items = Array.isArray(value) ? value : [value]
    if (items.every((item) => isEmpty(item) || typeof item === 'string')) continue
    proposals.push({
      ruleId: 'memory.schema.invalid-known-field',
      title: 'Known relationship field has an invalid shape',
      explanation: `${field} must be a string or an array of strings.`,
      subjects: [document],
      evidence: [evidence('frontmatter', path, field, typeof value)],
      key: field,
    })
  }
  return proposals
}

/** Every template leaves fields to be filled in. */
function isEmpty(value: unknown) {
  // Zero and `false` are not empty: they count as filled in and go on to the form checks.
  return value === undefined || value === null || (typeof value === 'string' && !value.trim())
}
