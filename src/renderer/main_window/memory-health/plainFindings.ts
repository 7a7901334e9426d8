/*
 * Holds the plain sentences that tell the user what a finding's repair will do or, where it has
 * none, what they can do themselves. Repairs are looked up by fix id, remedies by rule id.
 */
import type { HealthFinding } from '../../../shared/records/memoryHealth.ts'

/** What a repair does, for whoever wants to know before pressing. */
const repairs: Record<string, string> = {
  'rebuild-derived-index': 'The repair prepares the search anew. Your memories stay as they are.',
  'restore-managed-protocol':
    'The repair renews Tavrin’s own instructions. A copy of the last ones is kept.',
  'regenerate-now': 'The repair writes the overview anew, from your memories.',
  'repair-journal-route':
    'The repair moves the entry to its day. An entry that is already there keeps its text, too.',
  'repair-meeting-breadcrumb': 'The repair adds a line about the meeting to the journal.',
  'consolidate-exact-duplicates':
    'The repair keeps one copy and moves the others to the trash. Links then lead to the one that stays.',
}

const inTheFile = 'Only you can correct this: open the file in a text editor.'

/** What the user can do where neither a rule nor the AI can help. */
const remedies: Record<string, string> = {
  'memory.frontmatter.invalid': inTheFile,
  'memory.schema.invalid-date': inTheFile,
  'memory.schema.invalid-known-field': inTheFile,
  'memory.journal.route-mismatch': 'Only you know its day: correct its date, or rename the file.',
  'memory.meeting.breadcrumb-mismatch':
    'Tavrin notes only meetings of the day. If you miss it in the journal, add a line there yourself.',
  'memory.path.portable-collision': 'Only you can correct this: rename one of the files.',
}

/**
 * A fix id settles which table is used: if it has no entry in repairs, the result is undefined and
 * the rule's remedy is not tried. Without a fix id, a rule missing from remedies gives undefined
 * too, so callers must cope with having no text.
 */
export const findingRemedy = ({ fixId, ruleId }: HealthFinding) =>
  fixId ? repairs[fixId] : remedies[ruleId]
