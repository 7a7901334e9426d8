/*
 * Builds the generated Markdown block of the note about a library document, enclosed by two marker
 * lines. Each section takes its text from the findings, else from the present block, else from a
 * stock phrase. The present block is read back by its headings, and stock phrases found there are
 * dropped, so that an outdated "pending" doesn't live on. The revision isn't compared here: the
 * caller must pass a present block only when it is about the same one.
 */
import type {
  ContentLocator,
  DocumentAnalysis,
  ExtractedContent,
  ExtractionStatus,
  LibraryItem,
  PromotionOutcome,
} from '../../shared/records/library.ts'
import { locatorLabel } from '../locatorLabel.ts'
import { plainLine } from '../plainLine.ts'

/** What is known of a document by now. */
export interface SourceFindings {
  extraction?: ExtractedContent | null
  analysis?: DocumentAnalysis | null
  promotions?: PromotionOutcome[]
}

export const blockStart = '<!-- TAV:SOURCE:GENERATED:START -->'
/**
 * `readSections` removes this by its exact text. Left in, it would count as part of the last
 * section.
 */
export const blockEnd = '<!-- TAV:SOURCE:GENERATED:END -->'

const mostSegments = 100
/** A logo may have come with five hundred folders. The catalog knows them all. */
const mostOrigins = 100

/**
 * These phrases are also recognised when a block is read back. If one is reworded, notes with the
 * old wording are taken to say something, and keep it.
 */
const absent = {
  pendingSummary: 'Analysis is pending.',
  pendingList: '- Pending',
  summary: 'No summary is available.',
  summaryOfMetadata: 'No summary is available because this file is metadata-only.',
  list: '- None identified',
  evidence: '- None available',
  promotions: '- No canonical-memory proposals were made.',
}

/**
 * A status without a text here is shown as queued.
 */
const statusTexts: Partial<Record<ExtractionStatus, string>> = {
  'awaiting-capability': 'Waiting for a connected processor that supports this content.',
  failed: 'Extraction failed; the original Library document remains available.',
  'metadata-only': 'This item is preserved as metadata-only; no content was inferred.',
}
const queuedText = 'Extraction is queued.'

const saysNothing = new Set([...Object.values(absent), ...Object.values(statusTexts), queuedText])

/**
 * The generated part of the note about a document. What the findings leave out is taken from the
 * present block, when that is about the same revision: nothing else keeps a summary.
 */
export function renderSourceNote(item: LibraryItem, findings: SourceFindings = {}, present = '') {
  const { extraction, analysis, promotions } = findings
  const list = isToBeAnalyzed(item) ? absent.pendingList : absent.list
  // Undefined as the second value means that nothing is known, an empty text that the finding is
  // there but has nothing in it. The third is the stock phrase for both.
  const sections: [title: string, found: string | undefined, otherwise: string][] = [
    ['Summary', analysis ? paragraphs(analysis.summary) : undefined, noSummary(item)],
    [
      'Extracted content',
      extraction ? describeExtraction(extraction) : undefined,
      extractionStatusText(item.extractionStatus),
    ],
    ['Topics', listOf(analysis?.topics), list],
    ['Entities', listOf(analysis?.entities), list],
    ['Relationships', listOf(analysis?.relationships), absent.list],
    [
      'Located evidence',
      extraction?.segments
        .slice(0, mostSegments)
        .map(({ segmentId, locator }) => `- \`${segmentId}\`: ${plainLocator(locator)}`)
        .join('\n'),
      absent.evidence,
    ],
    [
      'Canonical memory promotion',
      promotions?.map(describePromotion).join('\n'),
      absent.promotions,
    ],
    ['Provenance', describeOrigins(item), '- Added directly to Library'],
  ]
  const known = readSections(present)
  return [
    blockStart,
    `# ${plainLine(item.displayName)}`,
    describeItem(item),
    ...sections.flatMap(([title, found, otherwise]) => {
      // Only an unknown finding may fall back on the present block. An analysis that is ready with
      // `topics: []` gives an empty text, so older topics are dropped and "- None identified"
      // appears.
      const kept = found === undefined ? known.get(title) : undefined
      return [`## ${title}`, found || kept || otherwise]
    }),
    blockEnd,
  ].join('\n\n')
}

export function extractionStatusText(status: ExtractionStatus) {
  return statusTexts[status] ?? queuedText
}

/** As far as it is named in the note's front matter and text. */
export function latestOrigins({ provenance }: Pick<LibraryItem, 'provenance'>) {
  return provenance.slice(-mostOrigins)
}

function describeItem(item: LibraryItem) {
  // Bars and brackets would break the link, and a line break the list. "a [b]|c.pdf" becomes "a b
  // c.pdf".
  const name = item.relativePath.replace(/[|[\]\s]+/g, ' ')
  return [
    `- Document: [[library:${item.itemId}|${name}]]`,
    `- Revision: \`${item.revision}\``,
    `- Type: ${item.mediaType}`,
    `- Size: ${item.size.toLocaleString()} bytes`,
    `- Extraction: ${item.extractionStatus}`,
    `- Analysis: ${item.analysisStatus}`,
  ].join('\n')
}

/**
 * Metadata-only comes first, since such an item would otherwise be shown as pending for as long as
 * its analysis has no final status.
 */
function noSummary(item: LibraryItem) {
  if (item.extractionStatus === 'metadata-only') return absent.summaryOfMetadata
  return isToBeAnalyzed(item) ? absent.pendingSummary : absent.summary
}

/**
 * Names the final states, so a status added later counts as still to be analyzed until it is
 * listed here.
 */
function isToBeAnalyzed({ analysisStatus }: LibraryItem) {
  return !['ready', 'needs-review', 'failed'].includes(analysisStatus)
}

/**
 * One segment of a truncated PDF reads "1 located segment via local-pdfjs (bounded)."
 */
function describeExtraction({ segments, method, truncated }: ExtractedContent) {
  const count = segments.length
  const pieces = `${count.toLocaleString()} located segment${count === 1 ? '' : 's'}`
  return `${pieces} via ${method}${truncated ? ' (bounded)' : ''}.`
}

function describePromotion({ status, reason, targetDocumentId }: PromotionOutcome) {
  const target = targetDocumentId ? ` (memory \`${targetDocumentId}\`)` : ''
  return `- ${status}: ${plainLine(reason)}${target}`
}

/**
 * Without origins this is an empty text, not undefined, so the section gets its stock line and is
 * never filled from the present block.
 */
function describeOrigins(item: LibraryItem) {
  return latestOrigins(item)
    .map(({ sourceLabel, originalPath, importedAt }) => {
      // A backtick would end the code span early, and a line break the list item.
      const path = originalPath.replace(/[`\s]+/g, ' ')
      return `- ${plainLine(sourceLabel)}: \`${path}\` (${importedAt})`
    })
    .join('\n')
}

function plainLocator(locator: ContentLocator) {
  return plainLine(locatorLabel(locator))
}

/**
 * Each line of the summary becomes a paragraph of its own, and lines with nothing left in them are
 * dropped.
 */
function paragraphs(text: string) {
  return text.split(/\n+/).map(plainLine).filter(Boolean).join('\n\n')
}

/** Nothing when the list was not made, an empty text when there is nothing in it. */
function listOf(entries: string[] | undefined) {
  return entries
    ?.map(plainLine)
    .filter(Boolean)
    .map((entry) => `- ${entry}`)
    .join('\n')
}

/** What a block says in its sections, but for those that have nothing to say. */
function readSections(block: string) {
  // What stands before the first heading is skipped, as marker, title and item details are written
  // anew each time. An empty block has no sections, so nothing is kept.
  const [, ...sections] = block.replace(blockEnd, '').split(/^## /m)
  return new Map(
    sections.flatMap((section): [string, string][] => {
      const end = section.indexOf('\n')
      const text = section.slice(end).trim()
      return saysNothing.has(text) ? [] : [[section.slice(0, end).trim(), text]]
    }),
  )
}
