/*
 * Looks for signs that the state a document claims and what its text says have parted ways.
 * `statusRules` runs its checks independently of each other, so one document can yield several
 * proposals, all marked for the AI to judge and none with a repair. The helpers below it read
 * headings through `textFacts`, which keeps its result per document, and test sections and
 * frontmatter fields against the patterns. The patterns carry no `g` flag, so testing them
 * repeatedly leaves no position behind.
 */
import { textList } from '../../shared/memory/classifyMemoryDocument.ts'
import { memoryLifecycle, narrativeStatusFields } from '../../shared/memory/documentRoles.ts'
import { maskMarkdownCode } from '../../shared/memory/maskMarkdownCode.ts'
import type { MemoryDocument } from '../../shared/memory/memoryDocument.ts'
import { evidence, type Proposal } from './buildFinding.ts'
import { type Heading, sectionBelow, textFacts } from './textFacts.ts'

/**
 * 45 days in milliseconds, to be compared with the difference of two timestamps.
 */
const staleMs = 45 * 86_400_000

/**
 * Says in a sentence, or alone in its line, that something has ended. A plan with its first phase
 * completed is still due, and so is a list of books of which some are done.
 */
const endPattern =
  /\b(?:is|are|was|were|been)\s+(?:done|completed|cancell?ed)\b|\bno longer owed\b|^[ \t]*(?:[-*][ \t]+)?(?:done|completed|cancell?ed)[.!]?\s*$/im

/** What may be doubtful about the state that a document claims. The AI judges all of it. */
export function statusRules(document: MemoryDocument, isLinked: boolean, now: Date) {
  const { kind, path, markdown, frontmatter, links, updatedAt } = document
  const proposals: Proposal[] = []
  // Adds the two properties that all proposals of this function share, so that a check can't
  // forget to put its finding before the AI.
  const propose = (proposal: Omit<Proposal, 'subjects' | 'adjudicatable'>) =>
    proposals.push({ ...proposal, subjects: [document], adjudicatable: true })

  const status = statusText(document)
  const statusHeadings = textFacts(document).headings.filter(isStatusHeading).length
  if (statusHeadings > 1)
    propose({
      ruleId: 'memory.status.stacked',
      title: 'Several current-status sections may be competing',
      explanation: 'Multiple status sections can leave readers unsure which state is current.',
      evidence: [
        evidence('document', path, 'status headings', `${statusHeadings} status headings`),
      ],
    })

  // Only an active document can contradict a closing statement. For any other status the text is
  // not searched at all.
  const closing = status === 'active' ? closingStatement(document) : undefined
  if (closing)
    propose({
      ruleId: 'memory.status.body-drift',
      title: 'Structured status may disagree with the record',
      explanation:
        'The frontmatter says active while a record-level status statement says the record is closed.',
      evidence: [
        evidence('frontmatter', path, 'status', status),
        evidence('document', path, closing.pointer, closing.text),
      ],
    })

  // `followUpDate` counts only if `due` is absent or null. An empty string in `due` still wins,
  // and the check then ends without a finding.
  const due = frontmatter.due ?? frontmatter.followUpDate
  if (typeof due === 'string' && due.trim() && endPattern.test(markdown))
    propose({
      ruleId: 'memory.commitment.due-drift',
      title: 'A due field may outlive the commitment',
      explanation: 'The record still has a due value while its prose may say the obligation ended.',
      evidence: [
        evidence('frontmatter', path, 'due', due),
        evidence('document', path, 'body', markdown),
      ],
    })

  // What happened on a day stays as it was.
  const canAge = kind === 'note' || kind === 'person' || kind === 'project'
  // With no `updatedAt`, `Date.parse('')` gives NaN, and a comparison with NaN is false. Such a
  // document is therefore not called stale, which is also what makes the `updatedAt!` below hold.
  if (canAge && status === 'active' && now.getTime() - Date.parse(updatedAt ?? '') > staleMs)
    propose({
      ruleId: 'memory.record.possibly-stale',
      title: 'Active memory may be stale',
      explanation: 'The record is still active but has not been updated for at least 45 days.',
      evidence: [evidence('frontmatter', path, 'updatedAt', updatedAt!)],
    })

  // Links count in both directions: `links` holds those of the note itself, and `isLinked` is the
  // caller's word on the others. One of either is enough to clear the note.
  const isAlone = kind === 'note' && !links.length && !isLinked && frontmatter.generated !== true
  if (isAlone && memoryLifecycle(document) !== 'archived')
    propose({
      ruleId: 'memory.relationship.orphan',
      title: 'Active note has no explicit relationships',
      explanation:
        'The note may be intentionally standalone, or it may be disconnected from its canonical owner.',
      evidence: [evidence('document', path, 'relationships', 'No links or backlinks')],
    })

  // Either sign of a project will do: a link with "project" anywhere in it, in any case, or a
  // `projects` field with at least one entry that is not blank.
  const hasProject =
    links.some((link) => /project/i.test(link)) ||
    textList(frontmatter.projects).some((project) => project.trim())
  if (kind === 'meeting' && !hasProject && recordsDecision(document))
    propose({
      ruleId: 'memory.decision.unpropagated',
      title: 'Meeting decision may lack a Project owner',
      explanation:
        'A Decisions section exists, but the Meeting has no explicit Project relationship.',
      evidence: [evidence('document', path, 'Decisions', 'Decisions section without Project link')],
    })
  return proposals
}

/**
 * Lower-cases the status, so "Active" and "active" compare equal. A missing status, or one that is
 * no string, becomes '' and matches no state. Spaces around the word are kept, so "active " is not
 * "active".
 */
export function statusText({ frontmatter: { status } }: MemoryDocument) {
  return typeof status === 'string' ? status.toLowerCase() : ''
}

/**
 * The pieces below are strings that get joined into one expression, hence the doubled backslashes.
 * The outer group keeps the alternatives together wherever the piece is inserted.
 */
const closed = '(?:closed|completed|cancell?ed|shut down|no longer active)'
/**
 * Ends in white space, so that a closing word can follow directly, as in "This project has been
 * completed".
 */
const subject =
  '(?:this|the)\\s+(?:record|project|relationship|engagement|initiative)\\s+(?:is|was|has\\s+been)\\s+'
/**
 * With a label in front, more words may follow: "Status: closed since May" matches. Without label
 * or subject the closing word must fill the line, so "Closed." matches and "Closed since May" does
 * not.
 */
const label = '(?:current\\s+)?status\\s*[:—-]\\s*'
/** Says of the record itself that it has ended: "Completed the pilot" speaks of something else. */
const closingPattern = new RegExp(
  `^(?:[-*]\\s*)?(?:${label}(?:${subject})?${closed}\\b|${subject}${closed}\\b|${closed}[.!]?$)`,
  'i',
)
/**
 * The whole heading must be the closing word: "Completed" counts, "Completed tasks" does not.
 */
const closedHeading = new RegExp(`^${closed}$`, 'i')

/**
 * Rank 2 is also where `sectionBelow` ends a section, so two status headings have separate
 * sections.
 */
function isStatusHeading({ rank, text }: Heading) {
  return rank === 2 && /^(?:current\s+)?status\b/i.test(text)
}

/** Where the document says in words that what it describes has ended. */
function closingStatement(document: MemoryDocument) {
  // Trimming lets the `^` and `$` of the pattern work on indented lines and on lines that end in a
  // carriage return.
  const isClosing = (text: string) => closingPattern.test(text.trim())
  // Sources are tried in a fixed order and the first hit wins: narrative frontmatter fields, then
  // the last status section, then a heading that is itself a closing word. The pointer tells which
  // one spoke.
  for (const pointer of narrativeStatusFields) {
    const text = document.frontmatter[pointer]
    if (typeof text === 'string' && isClosing(text)) return { pointer, text }
  }
  const { headings } = textFacts(document)
  // With several status sections the last one is read, so an earlier "Closed" above a later
  // "Active" is no closing statement.
  const heading = headings.findLast(isStatusHeading)
  const line = heading && sectionBelow(document, heading).split('\n').find(isClosing)
  if (line) return { pointer: heading.text, text: line }
  const closing = headings.find(({ text }) => closedHeading.test(text))
  return closing && { pointer: 'record status heading', text: closing.text }
}

/**
 * A heading alone records nothing: the section must hold a letter or digit once headings and
 * checkboxes are taken out. "- [x]" leaves just a dash and gives false, as its x must not pass for
 * text, while "- [ ] Ship on Friday" gives true.
 */
function recordsDecision(document: MemoryDocument) {
  const heading = textFacts(document).headings.find(
    ({ rank, text }) => rank === 2 && /^Decisions?\b/.test(text),
  )
  if (!heading) return false
  const text = maskMarkdownCode(sectionBelow(document, heading)).join('')
  // A template leaves the section empty, or with an empty item.
  return /[\p{L}\p{N}]/u.test(text.replace(/^[ \t]*#.*$|\[[ x]\]/gim, ''))
}
