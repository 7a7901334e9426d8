/*
 * Runs the task schemas on hand-built records and compares the exact issues that come back. Most
 * cases start from one valid, open, interpersonal task, override a few fields and pass through
 * `obligationSchema`, so the expected issues stem from the override alone. Two further tests cover
 * the draft, which carries no state, and the patch, whose fields may be absent.
 */
import { expect, test } from 'vitest'
import { obligationDraftSchema, obligationPatchSchema, obligationSchema } from './tasks.ts'

const at = '2030-05-01T09:00:00+02:00'
const ana = { displayName: 'Ana', identityKeys: ['email:ana@example.com'], personDocumentId: null }
const launch = { label: 'Launch', documentId: null }
const source = {
  sourceId: 'source-1',
  kind: 'user-entry',
  occurredAt: at,
  quote: 'Send Ana the figures',
  label: 'Added by you',
  fingerprint: 'a'.repeat(64),
  connectorId: null,
  providerId: null,
  providerItemId: null,
  documentId: null,
  documentRevision: null,
}

/**
 * `changes` is spread last, so a case's values win over the defaults. Its type is a plain
 * `object`, so the compiler misses a misspelt key; the strict schema then reports it as unknown.
 */
function makeTask(changes: object = {}) {
  return {
    schemaVersion: 1,
    recordRole: 'obligation',
    obligationId: 'task-1',
    text: 'Send Ana the figures',
    scope: 'interpersonal',
    direction: 'owed_by_user',
    counterparty: ana,
    project: null,
    origin: 'user_added',
    state: 'open',
    committedAt: at,
    noticedAt: at,
    updatedAt: at,
    closedAt: null,
    dismissedAt: null,
    due: null,
    scheduledFor: null,
    sources: [source],
    ...changes,
  }
}

/**
 * These three fields have to change together: with the scope alone changed, the default direction
 * and counterparty each raise an issue.
 */
const personal = { scope: 'personal', direction: 'self_assigned', counterparty: null }

// Issues are listed in the order in which `checkObligationInvariants` adds them: direction,
// counterparty, project, `closedAt`, `dismissedAt`. Reordering those checks breaks the cases that
// expect two.
test.each([
  { name: 'owed to a person', changes: {}, issues: [] },
  {
    name: 'interpersonal without the other person',
    changes: { direction: 'self_assigned', counterparty: null },
    issues: [
      ['direction', 'Interpersonal obligations require an owed direction'],
      ['counterparty', 'Interpersonal obligations require a counterparty'],
    ],
  },
  { name: 'personal within a project', changes: { ...personal, project: launch }, issues: [] },
  {
    name: 'personal but owed to a person',
    changes: { scope: 'personal' },
    issues: [
      ['direction', 'Personal and project tasks are self assigned'],
      ['counterparty', 'Personal and project tasks do not have a counterparty'],
    ],
  },
  {
    name: 'project task without its project',
    changes: { ...personal, scope: 'project' },
    issues: [['project', 'Project tasks require a project reference']],
  },
  {
    name: 'done without a time',
    changes: { state: 'done' },
    issues: [['closedAt', 'Done obligations require a completion time']],
  },
  {
    name: 'dismissed with a completion time only',
    changes: { state: 'dismissed', closedAt: at },
    issues: [
      ['closedAt', 'Only done obligations may have a completion time'],
      ['dismissedAt', 'Dismissed obligations require a dismissal time'],
    ],
  },
  {
    name: 'open with a dismissal time',
    changes: { dismissedAt: at },
    issues: [['dismissedAt', 'Only dismissed obligations may have a dismissal time']],
  },
  {
    name: 'text of two lines',
    changes: { text: 'Send Ana\nthe figures' },
    issues: [['text', 'Task text must be a single readable line']],
  },
])('task: $name', ({ changes, issues }) => {
  // A valid task yields no `error`, so the fallback turns success into an empty list.
  const found = obligationSchema.safeParse(makeTask(changes)).error?.issues ?? []
  expect(found.map(({ path, message }) => [path.join('.'), message])).toEqual(issues)
})

test('a draft has no state, and still must make sense', () => {
  const { text, scope, direction, project, committedAt, due, scheduledFor, sources } = makeTask()
  // Fields are copied one by one because the strict draft schema refuses extra keys such as
  // `state` or `origin`.
  const draft = { text, scope, direction, project, committedAt, due, scheduledFor, sources }
  expect(obligationDraftSchema.safeParse({ ...draft, counterparty: ana }).success).toBe(true)
  expect(obligationDraftSchema.safeParse({ ...draft, counterparty: null }).success).toBe(false)
})

test('an edit keeps absent fields absent and refuses unknown ones', () => {
  // Trimming runs before the single-line pattern, so the trailing newline is removed instead of
  // being refused.
  expect(obligationPatchSchema.parse({ text: ' Call Ana\n', due: null })).toEqual({
    text: 'Call Ana',
    due: null,
  })
  expect(obligationPatchSchema.safeParse({ state: 'done' }).success).toBe(false)
})
