/*
 * Cuts the documents behind a set of findings down to what one prompt may hold. Each becomes a
 * record with its telling fields and as much of its text as its share of the budget allows, marked
 * as complete or cut. That mark and the revision later decide whether a finding was shown in full.
 */
import { compareTexts } from '../../shared/compareTexts.ts'
import { cutText } from '../../shared/memory/cutText.ts'
import type { Frontmatter, MemoryDocument } from '../../shared/memory/memoryDocument.ts'
import type { HealthFinding } from '../../shared/records/memoryHealth.ts'

const bounds = {
  normal: { documents: 96, each: 16_000, all: 96_000 },
  expanded: { documents: 128, each: 64_000, all: 256_000 },
}

/** The documents that the findings are about, as far as they fit into one prompt. */
export function packAdjudicationEvidence(
  findings: HealthFinding[],
  documents: MemoryDocument[],
  isExpanded = false,
) {
  const { documents: most, each, all } = isExpanded ? bounds.expanded : bounds.normal
  const paths = new Set(findings.flatMap(({ subjects }) => subjects.map(({ path }) => path)))
  const packed = documents
    .filter(({ path }) => paths.has(path))
    .sort((a, b) => compareTexts(a.path, b.path))
    .slice(0, most)
  // Up to 6 documents get 16,000 characters each in a normal run, but 96 get 1,000 each. What
  // short documents leave over is not passed on. Without documents the division gives Infinity,
  // which the minimum turns into a usable number.
  const length = Math.min(each, Math.floor(all / packed.length))
  return packed.map((document) => describeDocument(document, length))
}
type PackedDocument = ReturnType<typeof describeDocument>

/** Whether every document of the finding is there as it was found, with its whole text. */
export function isCompletelyPacked({ subjects }: HealthFinding, packed: PackedDocument[]) {
  // A subject that was cut, changed or dropped by the limit makes this false.
  return subjects.every(({ path, revision }) =>
    packed.some((one) => one.path === path && one.revision === revision && one.markdownComplete),
  )
}

export function describeDocument(document: MemoryDocument, longestText: number) {
  const { id, path, revision, kind, title, frontmatter, markdown } = document
  return {
    id,
    path,
    revision,
    kind,
    title,
    structuredFields: summarizeRecordFields(frontmatter),
    markdown: cutText(markdown, longestText),
    markdownComplete: markdown.length <= longestText,
  }
}

const tellingFields =
  'date status counterparty sourceId sourceThreadId threadId source due owed owner owners nextStep next_step people projects related aliases'.split(
    ' ',
  )
const longestField = 1000

/** The fields that tell what a document is about, and its state. */
export function summarizeRecordFields(frontmatter: Frontmatter): Frontmatter {
  const present = tellingFields.filter((field) => frontmatter[field] !== undefined)
  return Object.fromEntries(
    present.map((field) => {
      // The length is measured as JSON, so quotes and brackets count. A longer value is replaced
      // by a cut string of that JSON, even where it was a list.
      const text = JSON.stringify(frontmatter[field])
      const isShort = text.length <= longestField
      return [field, isShort ? frontmatter[field] : `${cutText(text, longestField - 1)}…`]
    }),
  )
}
