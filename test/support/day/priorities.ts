/*
 * Answers the channels of the working picture: a summary, up to three priorities and the evidence
 * behind them. The first picture is built at loading and is never altered. Each set of answers
 * starts from it and replaces its current picture by a new object at every change, with a new
 * revision. An edit has to name the revision it was based on.
 */
import { ProductError } from '../../../src/shared/errors/ProductError.ts'
import type { Priority, WorkingPicture } from '../../../src/shared/records/workingPicture.ts'
import type { Answers } from '../AnswerTable.ts'
import { at, digest, idOf } from './facts.ts'
import { tasks } from './tasks.ts'

/**
 * The full texts stay in this list and are handed out one at a time on request. The picture
 * carries the same items without their text, and the revision of each is taken from that text.
 */
const evidence = [
  {
    id: 'odense-mail',
    sourceId: 'google-anna',
    kind: 'email' as const,
    title: 'Re: Odense hall',
    text: 'Good morning Anna, could you confirm the two floors by tomorrow noon? The engineers begin right after that, and a later change would cost us three weeks.',
  },
  {
    id: 'board-meeting',
    sourceId: 'google-anna',
    kind: 'meeting' as const,
    title: 'Board meeting',
    text: 'Decisions: Odense hall, second shift, successor of the head of sales.',
  },
  {
    id: 'astoria-mail',
    sourceId: 'google-anna',
    kind: 'email' as const,
    title: 'Customer complaint: Hotel Astoria',
    text: 'Anna, 40 of the 180 chairs wobble. We replace them next week at our cost, about 9,000.',
  },
].map((item) => ({ ...item, revision: digest(item.text) }))

/**
 * The id serves twice: hashed, it gives the priority an id that is the same in each run, and as it
 * stands it names the evidence. The facts come last and can replace either, as well as the
 * defaults.
 */
const priority = (id: string, title: string, facts: Partial<Priority>): Priority => ({
  id: idOf(id),
  title,
  reason: '',
  nextAction: '',
  evidenceIds: [id],
  origin: 'inferred',
  pinned: false,
  ...facts,
})

const picture: WorkingPicture = {
  summary:
    'The hall in Odense has to be decided before the board meets. The sales team needs a new head, and one large customer is waiting for good chairs.',
  priorities: [
    priority('odense-mail', 'Decide on the Odense hall', {
      reason: 'The engineers begin once you have confirmed the floors; three weeks depend on it.',
      nextAction: 'Confirm two floors to Ben by tomorrow noon.',
      grounding: [
        {
          evidenceId: 'odense-mail',
          quote: 'a later change would cost us three weeks.',
        },
      ],
      pinned: true,
    }),
    priority('board-meeting', 'Prepare the board meeting', {
      reason: 'Three decisions are on the agenda, and the slides lack your sentence on the margin.',
      nextAction: 'Write the sentence on the margin this afternoon.',
    }),
    priority('astoria-mail', 'Keep Hotel Astoria as a customer', {
      reason: 'A fifth of the chairs wobble, and their manager visits today.',
      nextAction: 'Call Ms Keller before she comes at 15:30.',
      origin: 'user',
    }),
  ],
  missingContext: 'Who decides about the second shift if the board postpones it?',
  noteId: 'priorities',
  revision: digest('priorities'),
  inputRevision: digest('input'),
  localDate: at('today'),
  updatedAt: at('today 06:10'),
  responsibilities:
    'I lead Birkholm, a maker of wooden furniture with 240 people. This year counts: the new hall, and hotels as customers.',
  evidence: evidence.map(({ text: _, ...item }) => item),
  results: tasks.slice(0, 2).map(({ obligationId, revision, text }) => ({
    kind: 'commitment' as const,
    candidate: false,
    id: obligationId,
    revision,
    title: text,
  })),
  stale: false,
}

/** Priorities that can be edited. */
export function priorityAnswers(): Answers {
  // Needs no copy, unlike records that are edited in place: a change puts a new object here and
  // leaves the shared picture alone.
  let current = picture
  const change = (changes: Partial<WorkingPicture>) => {
    // The revision stands after the changes, so they can't bring their own. It is random, so even
    // a change to the same content makes earlier revisions outdated.
    current = { ...current, ...changes, revision: digest(crypto.randomUUID()) }
    return current
  }
  // A priority added by the user goes first, and the list is cut to three: with three present, the
  // last one drops out. It borrows the evidence of the board meeting but gets a random id, since
  // the derived one would equal that of the priority already there.
  return {
    'workingPicture.get': () => current,
    'workingPicture.evidence': ({ id }) => evidence.find((item) => item.id === id)!,
    'workingPicture.context': ({ responsibilities }) => change({ responsibilities }),
    'workingPicture.addContext': ({ text }) =>
      change({ responsibilities: `${current.responsibilities}\n\n${text}` }),
    'workingPicture.addPriority': ({ title, nextAction }) =>
      change({
        priorities: [
          priority('board-meeting', title, { id: crypto.randomUUID(), nextAction, origin: 'user' }),
          ...current.priorities,
        ].slice(0, 3),
      }),
    'workingPicture.edit': ({ expectedRevision, ...changes }) => {
      // The expected revision is split off before, so it isn't stored in the picture. If a window
      // read the picture, then context was added, an edit with the revision it had read is refused
      // and the added context stays.
      if (expectedRevision === current.revision) return change(changes)
      const message = 'Your priorities changed. Reload them before saving this edit.'
      throw new ProductError('conflict', message)
    },
  }
}
