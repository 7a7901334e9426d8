/*
 * Builds the tasks and suggestions of one day and serves them as answers that can also change
 * them. `makeTask` and `makeSource` fill whole records from a text and a few facts, and
 * `suggestion` uses both. `taskAnswers` copies the results, then sends changes through `change`
 * and new tasks through `add`; accepting a suggestion takes it from the proposed ones and adds a
 * task. The lists are filtered anew on each request, so a task that is ticked off moves from the
 * open to the completed ones.
 */
import { ProductError } from '../../../src/shared/errors/ProductError.ts'
import type {
  NewObligation,
  ObligationCandidate,
  ObligationSource,
  ObligationView,
} from '../../../src/shared/records/tasks.ts'
import type { Answers } from '../AnswerTable.ts'
import { at, digest, idOf } from './facts.ts'

/**
 * What sets a task apart from the plainest one. Of the inherited fields, `makeTask` reads
 * direction, project, due and scheduledFor.
 */
interface Facts extends Partial<NewObligation> {
  /** Who waits for it, or owes it. */
  person?: string
  /**
   * In the notation of `at`, such as 'today-2 16:44'. Without it, the task dates from yesterday at
   * 09:00.
   */
  committed?: string
  /** Where it was said, with the words. */
  source?: Pick<ObligationSource, 'kind' | 'label' | 'quote'>
  /**
   * When it was ticked off, in the same notation. Its presence alone makes the task a done one.
   */
  done?: string
}

/**
 * Ids and revision are derived from the text, so the same text gives the same id each time.
 */
function makeTask(text: string, { person, source, done, ...facts }: Facts = {}): ObligationView {
  const committedAt = at(facts.committed ?? 'today-1 09:00')
  // With a person, the user is taken to owe the task; what that person owes the user has to say
  // 'owed_to_user', as the task about the board decision does.
  const { direction = person ? 'owed_by_user' : 'self_assigned', project = null } = facts
  // A person decides the scope before a project does, and with neither it is 'personal'. The age
  // is rounded to whole days: 11.6 days count as 12, and a time still ahead of the clock counts as
  // 0. Of the source only four fields are kept, so its quote is not part of the view.
  return {
    schemaVersion: 1,
    recordRole: 'obligation',
    obligationId: idOf(text),
    text,
    scope: person ? 'interpersonal' : project ? 'project' : 'personal',
    direction,
    counterparty: person
      ? {
          displayName: person,
          identityKeys: [`name:${person.toLowerCase()}`],
          personDocumentId: null,
        }
      : null,
    project,
    origin: source ? 'extracted' : 'user_added',
    state: done ? 'done' : 'open',
    committedAt,
    noticedAt: committedAt,
    updatedAt: at(done ?? 'today 05:00'),
    closedAt: done ? at(done) : null,
    dismissedAt: null,
    due: facts.due ?? null,
    scheduledFor: facts.scheduledFor ?? null,
    revision: digest(text),
    ageDays: Math.max(0, Math.round((Date.now() - Date.parse(committedAt)) / 86_400_000)),
    closedOn: done ? at('today') : null,
    sources: [makeSource(text, { committedAt, ...source })].map(
      ({ sourceId, kind, occurredAt, label }) => ({ sourceId, kind, occurredAt, label }),
    ),
  }
}

/**
 * `& object` takes undefined out of the optional `source`, which an interface could not extend
 * otherwise.
 */
interface Said extends Partial<Facts['source'] & object> {
  committedAt: string
}

/**
 * Given nothing but a time, this describes an entry by the user that quotes the task's own text.
 * `said` is spread last, so the kind, label and quote of an email replace those defaults.
 * `committedAt` is taken out first, as it is stored under the name `occurredAt`.
 */
function makeSource(text: string, { committedAt, ...said }: Said): ObligationSource {
  return {
    sourceId: idOf(`source of ${text}`),
    kind: 'user-entry',
    occurredAt: committedAt,
    quote: text,
    label: 'Added by you',
    fingerprint: digest(text),
    connectorId: null,
    providerId: null,
    providerItemId: null,
    documentId: null,
    documentRevision: null,
    ...said,
  }
}

/**
 * Without a time, the task is due on that day as a whole; `due('today+1', '12:00')` means tomorrow
 * at noon.
 */
const due = (date: string, time: string | null = null) => ({ date: at(date), time, timezone: null })
/**
 * Tasks with this project and no person get the scope 'project'.
 */
const odense = { label: 'Odense hall', documentId: null }

/**
 * Each text may occur only once, because the id comes from it and `find` stops at the first match.
 * The first task is overdue by a day, and the last two are done.
 */
export const tasks: ObligationView[] = [
  makeTask('Send David two slots for the sales candidates', {
    person: 'David Osei',
    committed: 'today-2 16:44',
    due: due('today-1'),
    source: {
      kind: 'email',
      label: 'Re: Head of sales: three candidates',
      quote: 'I will send you two slots by tomorrow.',
    },
  }),
  makeTask('Confirm the two floors to Ben', {
    person: 'Ben Ortiz',
    committed: 'today 07:48',
    due: due('today+1', '12:00'),
    source: {
      kind: 'email',
      label: 'Re: Odense hall',
      quote: 'could you confirm the two floors by tomorrow noon?',
    },
  }),
  makeTask('Write the sentence on the margin', { scheduledFor: at('today') }),
  makeTask('Call Ms Keller about the chairs', {
    person: 'Ms Keller',
    committed: 'today-1 11:30',
    due: due('today'),
    source: {
      kind: 'email',
      label: 'Customer complaint: Hotel Astoria',
      quote: 'Ms Keller, would appreciate a call from you.',
    },
  }),
  makeTask('Tell Anna the date of the board decision', {
    person: 'Emma Novak',
    direction: 'owed_to_user',
    committed: 'today-1 08:55',
    due: due('today'),
    source: {
      kind: 'meeting',
      label: 'Emma: numbers',
      quote: 'I will give you the date tomorrow.',
    },
  }),
  makeTask('Compare the two offers for the paint line', {
    project: odense,
    committed: 'today-12 10:00',
  }),
  makeTask('Ask the bank for a reserve of 0.8 million', { project: odense, due: due('today+6') }),
  makeTask('Order a present for Emma', { due: due('today+3'), committed: 'today-6 19:00' }),
  makeTask('Read the notes of the last board meeting', { done: 'today 07:20' }),
  makeTask('Book the train to Copenhagen', { done: 'today 06:31', committed: 'today-4 12:00' }),
]

/**
 * Makes a whole task only to take the derived fields from it. As a person is always given, the
 * draft is 'interpersonal' and owed by the user.
 */
const suggestion = (
  text: string,
  person: string,
  quote: string,
  reason: string,
): ObligationCandidate => {
  const { scope, direction, counterparty, project, committedAt } = makeTask(text, { person })
  // Unlike a task's view, the draft keeps the complete source with its quote.
  const source = makeSource(text, {
    committedAt,
    kind: 'email',
    label: 'Sponsors for the boat hall',
    quote,
  })
  // The word 'suggestion' before the text gives the candidate another input for its id than a task
  // with the same text would have.
  return {
    schemaVersion: 1,
    candidateId: idOf(`suggestion ${text}`),
    draft: {
      text,
      scope,
      direction,
      counterparty,
      project,
      committedAt,
      due: null,
      scheduledFor: null,
      sources: [source],
    },
    confidence: 'review',
    reviewReasons: [reason],
    createdAt: at('today 05:02'),
  }
}

export const suggestions = [
  suggestion(
    'Decide on benches for the boat hall',
    'Grete Holm',
    'would Birkholm give the benches for the boat hall?',
    'Nobody has promised this yet.',
  ),
  suggestion(
    'Tell Clara the date of the board decision',
    'Clara Lindqvist',
    'Clara needs the date of the board decision.',
    'It isn’t clear who will do it.',
  ),
]

/** Tasks that can be added, changed and ticked off. */
export function taskAnswers(): Answers {
  // Tasks are changed in place and added to this array, so the exported ones need a deep copy to
  // stay as they are.
  const all = structuredClone(tasks)
  // Replaced by a shorter array whenever suggestions are settled.
  let proposed = structuredClone(suggestions)
  const find = (id: string) => {
    const task = all.find(({ obligationId }) => obligationId === id)
    if (task) return task
    throw new ProductError('not-found', 'This task no longer exists.')
  }
  // An unknown id throws in `find`, before anything is assigned. The answer holds the task from
  // the list itself, not a copy.
  const change = (id: string, changes: Partial<ObligationView>) => {
    const task = Object.assign(find(id), changes, { updatedAt: new Date().toISOString() })
    // Has to come after the assignment, since the digest covers the changed fields, the new time
    // and the former revision.
    task.revision = digest(JSON.stringify(task))
    return { obligation: task, undoAvailable: true }
  }
  const now = () => new Date().toISOString()
  // A dismissed task has neither state and so is in neither list, though the ledger still finds
  // it.
  const lists = () => ({
    localDate: at('today'),
    open: all.filter(({ state }) => state === 'open'),
    completed: all.filter(({ state }) => state === 'done'),
    refreshedAt: now(),
  })
  // The random id is set last and replaces the one derived from the text, so adding the same text
  // twice gives two tasks that can be told apart. The new task goes to the front, where the next
  // line picks it up.
  const add = (text: string, facts: Partial<ObligationView> = {}) => {
    all.unshift({ ...makeTask(text), ...facts, obligationId: crypto.randomUUID() })
    return { obligation: all[0]!, undoAvailable: true }
  }
  const page = () => ({ items: proposed, nextCursor: null })
  // Ids that are no longer proposed are passed over without an error. Any disposition but 'accept'
  // just removes the suggestions. If several are accepted, the last one ends up on top, as `add`
  // puts each at the front.
  const resolve: Answers['obligations.review.all.resolve'] = ({ candidateIds, disposition }) => {
    const chosen = proposed.filter(({ candidateId }) => candidateIds.includes(candidateId))
    proposed = proposed.filter((each) => !chosen.includes(each))
    if (disposition === 'accept') for (const { draft } of chosen) add(draft.text, pick(draft))
    return page()
  }
  // Takes one suggestion and, unlike `resolve`, throws if it is gone. The patch is spread after
  // the draft's fields, so what the user edited wins.
  const accept: Answers['obligations.review.all.editAccept'] = ({ candidateId, patch }) => {
    const chosen = proposed.find((each) => each.candidateId === candidateId)
    if (!chosen) throw new ProductError('not-found', 'This suggestion no longer exists.')
    proposed = proposed.filter((each) => each !== chosen)
    return add(patch.text ?? chosen.draft.text, { ...pick(chosen.draft), ...patch })
  }
  // The view holds only part of a source, so the rest is built again from the task; the quote and
  // the fingerprint then come from its text.
  const evidence: Answers['obligations.evidence.full'] = ({ obligationId }) => {
    const { text, committedAt, sources } = find(obligationId)
    return { ...makeSource(text, { committedAt }), ...sources[0]! }
  }
  // The requests for today's review and for the whole review share their functions, and so the
  // same suggestions. Reopening clears both the closing and the dismissal, so it works for either
  // kind of task.
  return {
    'obligations.today': () => ({ ...lists(), reviewCount: proposed.length }),
    'obligations.week': () => ({ ...lists(), weekStart: at('monday') }),
    'obligations.ledger': ({ text, scopes }) => ({
      items: all.filter(
        (task) =>
          task.text.toLowerCase().includes(text.toLowerCase()) &&
          (!scopes.length || scopes.includes(task.scope)),
      ),
      nextCursor: null,
    }),
    'obligations.get': ({ obligationId }) => find(obligationId),
    'obligations.create': (task) => add(task.text, task),
    'obligations.update': ({ obligationId, patch }) => change(obligationId, patch),
    'obligations.complete': ({ obligationId }) =>
      change(obligationId, { state: 'done', closedAt: now(), closedOn: at('today') }),
    'obligations.reopen': ({ obligationId }) =>
      change(obligationId, { state: 'open', closedAt: null, closedOn: null, dismissedAt: null }),
    'obligations.dismiss': ({ obligationId }) =>
      change(obligationId, { state: 'dismissed', dismissedAt: now() }),
    'obligations.review.today': page,
    'obligations.review.all': page,
    'obligations.review.today.resolve': resolve,
    'obligations.review.all.resolve': resolve,
    'obligations.review.today.editAccept': accept,
    'obligations.review.all.editAccept': accept,
    'obligations.evidence.today': evidence,
    'obligations.evidence.full': evidence,
    'obligations.capture.status': {
      phase: 'idle',
      backfill: 'complete',
      nextScheduledAt: at('today+1 05:00'),
      lastAttemptedAt: at('today 05:00'),
      lastSucceededAt: at('today 05:02'),
      message: null,
    },
  }
}

/**
 * Leaves out dates and sources, for which `makeTask` supplies its defaults. The origin is set
 * because a task made without a source would be 'user_added'. Being a constant below its users,
 * this can be read only once the module has loaded, which is before any answer is asked for.
 */
const pick = ({ scope, direction, counterparty, project }: ObligationCandidate['draft']) => ({
  scope,
  direction,
  counterparty,
  project,
  origin: 'extracted' as const,
})
