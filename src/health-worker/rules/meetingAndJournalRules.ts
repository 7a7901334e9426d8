import { isFinalizedMeeting } from '../../shared/memory/documentRoles.ts'
import { isInsideFolder } from '../../shared/memory/folderPaths.ts'
import { meetingDay } from '../../shared/memory/meetingDay.ts'
import type { MemoryDocument } from '../../shared/memory/memoryDocument.ts'
import { calendarDateSchema } from '../../shared/records/scalars.ts'
import { evidence, type Proposal } from './buildFinding.ts'

interface Places {
  journalFolder: string
  /** The documents by lower-case path. */
  byPath: Map<string, MemoryDocument>
  /** Claimed by more than one document. */
  sharedIds: Set<string>
}

/** How the system names the folders and files of its journal. */
const ownForm = /\/\d{4}\/\d{1,2}\/\d{4}-\d\d-\d\d\.md$/

/**
 * An entry of the journal belongs at the path of its day. Those with names of another form are where
 * their author, or another program, keeps and looks for them.
 */
export function journalRule(
  document: MemoryDocument,
  { journalFolder, byPath, sharedIds }: Places,
): Proposal[] {
  const { kind, path, frontmatter } = document
  const { date } = frontmatter
  const isOwn = isInsideFolder(journalFolder, path) && ownForm.test(path)
  if (kind !== 'journal' || typeof date !== 'string' || !isOwn) return []
  const isDate = calendarDateSchema.safeParse(date).success
  const [year, month] = date.split('-')
  const ownPath = `${year}/${month}/${date}.md`
  // An empty field is no date.
  if (!date.trim() || (isDate && path.endsWith(ownPath))) return []

  // Who copies yesterday's entry for a new day may forget the field: only the user knows the right one.
  const named = path.slice(-'2030-01-01.md'.length, -'.md'.length)
  const isOtherDay = named !== date && calendarDateSchema.safeParse(named).success

  const isUnique = ({ id }: MemoryDocument) => !sharedIds.has(id)
  const found = isDate && !isOtherDay && byPath.get(`${journalFolder}/${ownPath}`.toLowerCase())
  const occupant = found && found !== document ? found : undefined
  const canJoin =
    occupant?.kind === 'journal' && occupant.frontmatter.date === date && isUnique(occupant)
  const isBlocked = (occupant && !canJoin) || !isUnique(document)
  return [
    {
      ruleId: 'memory.journal.route-mismatch',
      title: occupant
        ? 'Journal date path is already occupied'
        : 'Journal entry is routed to the wrong date path',
      explanation: isOtherDay
        ? "The entry's file and its date field name different days. Correct the one that is wrong: automatic repair will not choose between them."
        : isBlocked
          ? 'Both entries are kept. Compare the source and destination, then choose the correct date or combine their content yourself. Automatic repair will not overwrite an existing entry or choose between duplicate IDs.'
          : occupant
            ? 'Both entries belong to the same day. Automatic repair preserves both bodies, metadata, references and Undo in the canonical journal.'
            : 'The configured Journal date and canonical path disagree. A verified repair can move this entry without replacing another file.',
      subjects: occupant ? [document, occupant] : [document],
      evidence: [evidence('date', path, 'date', date)],
      fixId: isDate && !isBlocked && !isOtherDay ? 'repair-journal-route' : null,
    },
  ]
}

interface MeetingFacts {
  /** How many lines of the journal name each meeting, by its id. */
  lineCounts: Map<string, number>
  timezone: string
  today: string
}

/** The journal names every finalized meeting once. */
export function meetingLineRule(
  document: MemoryDocument,
  { lineCounts, timezone, today }: MeetingFacts,
) {
  const { id, kind, path, frontmatter } = document
  const count = lineCounts.get(id) ?? 0
  if (!isFinalizedMeeting(kind, frontmatter) || count === 1) return []
  const proposal: Proposal = {
    ruleId: 'memory.meeting.breadcrumb-mismatch',
    title: count
      ? 'Finalized meeting has duplicate Journal breadcrumbs'
      : 'Finalized meeting has no Journal breadcrumb',
    explanation: 'A finalized Meeting must produce exactly one idempotent Journal breadcrumb.',
    subjects: [document],
    evidence: [
      evidence('document', path, 'meeting breadcrumb marker', `${count} matching breadcrumbs`),
    ],
    // The repair adds a line to today's entry. It can't mend one too many, and would say of an old
    // meeting that it was finalized today.
    fixId: !count && meetingDay(document, timezone) === today ? 'repair-meeting-breadcrumb' : null,
  }
  return [proposal]
}
