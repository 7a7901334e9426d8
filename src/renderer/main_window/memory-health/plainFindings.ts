import type { HealthFinding } from '../../../shared/records/memoryHealth.ts'

/** What each rule finds, in the words of somebody who never looks at the files. */
const meanings: Record<string, string> = {
  'memory.link.empty': 'It has an empty link',
  'memory.link.ambiguous': 'A link in it fits several memories',
  'memory.link.unresolved': 'Linked to, but not there',
  'memory.link.coverage-gap': 'Linked to, but not written yet',
  'memory.frontmatter.invalid': 'The fields at its top can’t be read',
  'memory.schema.invalid-date': 'One of its dates can’t be read',
  'memory.schema.invalid-known-field': 'One of its fields can’t be read',
  'memory.id.duplicate': 'Two files claim to be the same memory',
  'memory.content.exact-duplicate': 'The same text is in several files',
  'memory.content.likely-duplicate': 'Several memories have the same title',
  'memory.path.portable-collision': 'Two file names differ only in capital letters',
  'memory.transaction.unresolved': 'A change was interrupted',
  'memory.index.stale': 'The search may miss something',
  'memory.protocol.managed-drift': 'What the assistant is told about your memory is out of date',
  'memory.now.drift': 'The overview that the assistant reads first is out of date',
  'memory.status.stacked': 'It says more than once how things stand',
  'memory.status.body-drift': 'It counts as active, but its text says that it has ended',
  'memory.commitment.due-drift': 'It counts as due, but its text says that it is done',
  'memory.record.possibly-stale': 'It counts as active, but nothing has changed for weeks',
  'memory.relationship.orphan': 'Nothing is linked with it',
  'memory.decision.unpropagated': 'Its decisions belong to no project',
  'memory.coverage.attendee-person': 'Somebody who took part has no page',
  'memory.coverage.project-operability': 'It has no owner or no next step',
  'memory.journal.route-mismatch': 'Its place in the journal and its date differ',
  'memory.meeting.breadcrumb-mismatch': 'The journal should mention this meeting once',
}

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
  'memory.path.portable-collision': 'Only you can correct this: rename one of the files.',
}

export const findingMeaning = (ruleId: string) => meanings[ruleId] ?? ruleId

export const findingRemedy = ({ fixId, ruleId }: HealthFinding) =>
  fixId ? repairs[fixId] : remedies[ruleId]
