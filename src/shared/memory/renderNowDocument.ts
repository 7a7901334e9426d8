/*
 * Turns indexed documents and health exceptions into the text of one Markdown page with front
 * matter and a fixed row of sections. The documents are filtered and sorted by path once, and the
 * document sections draw on that one list or on its copy ordered by time. Small helpers turn
 * documents into link lines, and `section` cuts them to their limit. Health exceptions come in as
 * an argument of their own and pass no document filter. No clock or file is read here: dates come
 * from front matter alone.
 */
import { compareTexts } from '../compareTexts.ts'
import type { MemoryValidationIssue } from '../records/memoryRepository.ts'
import type { TimezonePreference } from '../records/timezones.ts'
import { workingPictureSchema } from '../records/workingPicture.ts'
import { classifyArtifactRole, memoryLifecycle } from './documentRoles.ts'
import type { IndexedDocument } from './memoryDocument.ts'

/** How many lines each section of the page has at most. */
export const NowSectionLimits = {
  priorities: 5,
  activeProjects: 8,
  dueFollowUps: 8,
  recentDecisions: 5,
  recentChanges: 8,
  healthExceptions: 8,
}

type HealthException = Pick<MemoryValidationIssue, 'severity' | 'id' | 'message'> & {
  path?: string | null
}

/**
 * The generated page that orients the assistant and the user. The same documents always give the
 * same text: memory health compares it with the stored page.
 */
export function renderNowDocument(
  timezone: TimezonePreference,
  documents: IndexedDocument[],
  healthExceptions: HealthException[],
  limits = NowSectionLimits,
) {
  // `filter` makes a new array, so sorting in place leaves the caller's list alone. Later sorts
  // are stable, so documents with equal time, rank or due text stay in path order.
  const eligible = documents.filter(isOrienting).sort(byPath)
  const recent = eligible.toSorted((a, b) => compareTexts(latestTime(b), latestTime(a)))
  const projects = eligible.filter(
    ({ kind, frontmatter: { status } }) =>
      kind === 'project' && (status === 'active' || status === 'at-risk'),
  )
  const sections = [
    section('Priorities', priorityLines(eligible), limits.priorities),
    section('Active projects', projects.map(documentLine), limits.activeProjects),
    section('Due follow-ups', followUpLines(eligible), limits.dueFollowUps),
    section(
      'Recent decisions',
      recent.filter(({ isDecision }) => isDecision).map(documentLine),
      limits.recentDecisions,
    ),
    section(
      'Recent changes',
      recent.slice(0, limits.recentChanges).map(documentLine),
      limits.recentChanges,
    ),
    section(
      'Health exceptions',
      exceptionLines(healthExceptions),
      limits.healthExceptions,
      '_No current exceptions._',
    ),
  ]
  return `---
id: tav-now
type: note
schemaVersion: 1
timezone: ${timezone}
generated: true
lifecycle: generated
artifactRole: summary
---

# Now

${sections.join('\n\n')}
`
}

/**
 * The limit applies before joining. An empty list joins to an empty text, which is falsy, so
 * `none` takes its place.
 */
function section(heading: string, lines: string[], limit: number, none = '_None recorded._') {
  return `## ${heading}\n\n${lines.slice(0, limit).join('\n') || none}`
}

/**
 * The `generated` test also keeps this page out of its own input, since its front matter says
 * `generated: true`. Only the boolean counts, not a text 'true'.
 */
function isOrienting(document: IndexedDocument) {
  const { kind, path, frontmatter } = document
  return (
    kind !== 'instruction' &&
    memoryLifecycle(document) === 'active' &&
    classifyArtifactRole(path, frontmatter) === 'canonical' &&
    frontmatter.generated !== true
  )
}

/** What the user's working picture puts first, then the documents that have a priority. */
function priorityLines(documents: IndexedDocument[]) {
  const stated = documents.flatMap((document) => {
    const { workingPicture, picture } = document.frontmatter
    // `safeParse` does not throw: a picture that breaks the schema simply adds no priorities, and
    // the page is still made.
    const priorities =
      workingPicture === true ? workingPictureSchema.safeParse(picture).data?.priorities : undefined
    return (priorities ?? []).map((priority) => ({ ...priority, path: document.path }))
  })
  // A document whose title is already a stated priority, in whatever letter case, is not listed a
  // second time.
  const titles = new Set(stated.map(({ title }) => title.toLowerCase()))
  const ranked = documents
    .filter((document) => rank(document) !== undefined && !titles.has(document.title.toLowerCase()))
    .sort((a, b) => rank(a)! - rank(b)!)
  // Stated priorities use up the limit first: with a limit of 5 and four stated, only the best
  // ranked document still fits.
  return [
    ...stated.map(
      ({ title, nextAction, path }) =>
        `- **${escapeMarkdown(title)}** — ${escapeMarkdown(nextAction)} ([[${linkPath(path)}|Priorities]])`,
    ),
    ...ranked.map(documentLine),
  ]
}

/**
 * Lower comes first. Words become their position, so 'High' gives 1 and sorts level with the
 * number 1; an unknown word gives undefined and drops the document from the ranking.
 */
function rank({ frontmatter: { priority } }: IndexedDocument) {
  if (typeof priority === 'number') return Number.isFinite(priority) ? priority : undefined
  if (typeof priority !== 'string') return undefined
  const position = ['critical', 'high', 'medium', 'low'].indexOf(priority.toLowerCase())
  return position === -1 ? undefined : position
}

function followUpLines(documents: IndexedDocument[]) {
  return documents
    .filter(({ frontmatter: { due, followUpDate, follow_up } }) =>
      [due, followUpDate, follow_up].some((value) => typeof value === 'string'),
    )
    .sort((a, b) => dueText(a).localeCompare(dueText(b), 'en'))
    .map((document) => {
      // An empty text, as from `due: ''`, sorts before the dates and gets no suffix. The order is
      // one of text, which matches the calendar for dates such as 2024-05-01.
      const due = dueText(document)
      return due ? `${documentLine(document)} — due ${due}` : documentLine(document)
    })
}

function dueText({ frontmatter: { due, followUpDate, follow_up } }: IndexedDocument) {
  const text = due ?? followUpDate ?? follow_up
  return typeof text === 'string' ? text : ''
}

function exceptionLines(exceptions: HealthException[]) {
  // The position in this list is the sort key; exceptions of equal severity then go by id.
  const severities = ['certain', 'candidate', 'informational']
  return exceptions
    .toSorted(
      (a, b) =>
        severities.indexOf(a.severity) - severities.indexOf(b.severity) ||
        a.id.localeCompare(b.id, 'en'),
    )
    .map(({ message, path }) => `- ${message}${path ? ` — [[${linkPath(path)}]]` : ''}`)
}

function documentLine({ path, title }: IndexedDocument) {
  return `- [[${linkPath(path)}|${title}]]`
}

function linkPath(path: string) {
  return path.replace(/\.md$/i, '')
}

/**
 * Line breaks turn into spaces first, so that the text cannot leave its list item; then 'a_b'
 * becomes 'a\_b'.
 */
function escapeMarkdown(text: string) {
  return text
    .replace(/[\r\n]+/g, ' ')
    .replace(/[\\`*_[\]]/g, '\\$&')
    .trim()
}

/** One language for every computer, else two of them would write the page in turn for ever. */
function byPath(a: IndexedDocument, b: IndexedDocument) {
  return comparePaths(a.path, b.path)
}
const comparePaths = new Intl.Collator('en').compare

/** As the document itself has it: the times of its file differ between computers, too. */
function latestTime({ frontmatter: { updatedAt, date, createdAt } }: IndexedDocument) {
  // Takes the first field that begins like 2024-05-01, not the latest of the three. A missing
  // field becomes the text 'undefined', fails the pattern and is passed over.
  return (
    [updatedAt, date, createdAt].map(String).find((text) => /^\d{4}-\d\d-\d\d/.test(text)) ?? ''
  )
}
