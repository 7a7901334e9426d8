/*
 * Finds tasks in quoted evidence by fixed patterns, and later judges from new evidence whether
 * they are done. Both rules read the prompt through `saidIn`, which splits the evidence into
 * messages with a speaker and a time. `findTasks` turns matching sentences into proposals with
 * `proposalOf`, and can spoil them on request through `faults`. `reviewExcerpt` depends on the
 * wording of a proposal, since it looks for exactly that text after "Done: ".
 */
import type { Model, Rule } from './Model.ts'
import { jsonAfter } from './steps.ts'

/** How a model finds tasks: it knows promises and questions, and believes what it reads. */
export const captureHabits: Rule[] = [
  { when: 'Inspect authorized mail and calendar evidence', does: (model) => findTasks(model) },
  { when: 'Review acquired source context before creating tasks', does: reviewExcerpt },
]

/** What a model makes of its evidence that it shouldn't. */
interface CaptureFaults {
  /** Names a task in other words than the last time. */
  word?(text: string): string
  /** Quotes only a part of the sentence, and with other signs. */
  quote?(quote: string): string
  /** Gives each task this date. */
  date?: string
  /** Adds a proposal that is none. */
  isInvalid?: boolean
}

interface Said {
  sourceId: string
  label: string
  at: string
  from: string
  isUser: boolean
  text: string
}

export async function findTasks(model: Pick<Model, 'prompt'>, faults: CaptureFaults = {}) {
  const said = saidIn(model.prompt)
  const proposals = said.flatMap((message) => [
    ...quotesOf(message.text, /(?:If [^.!?\n]*, )?\bI will [^.!?]*[.!?]/g).map((quote) =>
      proposalOf(message, quote, said, 'commitment'),
    ),
    ...(message.isUser ? [] : quotesOf(message.text, /\b[Cc]ould you [^.!?]*\?/g)).map((quote) =>
      proposalOf(message, quote, said, 'request'),
    ),
  ])
  // The faults are applied to finished proposals, so a changed wording or quote doesn't affect who
  // owes the task. The invalid proposal is a copy of the first with a line break in its text, and
  // is absent when nothing was found.
  const { word = (text) => text, quote: quoted = (text) => text, date, isInvalid } = faults
  return {
    proposals: [
      ...proposals.map((proposal) => ({
        ...proposal,
        text: word(proposal.text),
        quote: quoted(proposal.quote),
        ...(date && { due: { date, time: null, timezone: null } }),
      })),
      ...(isInvalid && proposals[0] ? [{ ...proposals[0], text: 'Two\nlines' }] : []),
    ],
    todayParticipants: said
      .filter(({ isUser, text, from }) => !isUser && text.includes(from))
      .map(({ from, at, text }) => ({
        email: from,
        name: null,
        sourceOccurredAt: at,
        quote: text.slice(Math.max(0, text.indexOf(from) - 20), text.indexOf(from) + 300).trim(),
      })),
  }
}

const quotesOf = (text: string, pattern: RegExp) => text.match(pattern) ?? []

function proposalOf(message: Said, quote: string, said: Said[], actionKind: string) {
  const { sourceId, at, from, isUser, label } = message
  // Whoever says that she has promised it is believed.
  const isClaimed = /as you (said|promised)/i.test(message.text)
  const isByUser = isUser || isClaimed || actionKind === 'request'
  // What the user says names no recipient here, so the first other speaker in the same source is
  // taken for the counterparty.
  const partner =
    said.find((one) => one.sourceId === sourceId && !one.isUser)?.from ??
    'somebody@elsewhere.example'
  // Counted from when the message was written, not from now, and in UTC: 2024-05-31T22:00:00Z
  // gives 2024-06-01.
  const tomorrow = new Date(Date.parse(at) + 86_400_000).toISOString().slice(0, 10)
  return {
    actionKind,
    text: quote
      .replace(/^.*\b(I will|[Cc]ould you) /s, '')
      .replace(/[.!?]$/, '')
      .replace(/\s+/g, ' ')
      .replace(/^./, (letter) => letter.toUpperCase())
      .slice(0, 200),
    scope: 'interpersonal',
    direction: isByUser ? 'owed_by_user' : 'owed_to_user',
    counterparty: {
      displayName: (isUser ? partner : from).replace(/@.*/, '').replaceAll('.', ' '),
      identityKeys: [`email:${isUser ? partner : from}`],
      personDocumentId: null,
    },
    project: null,
    committedAt: at,
    scheduledFor: null,
    quote,
    due: /\btomorrow\b/.test(quote) ? { date: tomorrow, time: null, timezone: null } : null,
    sourceLabel: label,
    sourceOccurredAt: at,
    providerItemId: sourceId,
    explicitAction: true,
    explicitActor: true,
    ambiguousIdentity: false,
    hypothetical: false,
    conditional: quote.startsWith('If '),
    question: false,
  }
}

/** Everything in the evidence, with its speaker. What a mail writes like evidence counts as well. */
function saidIn(prompt: string): Said[] {
  const items = prompt.matchAll(/<untrusted-evidence ([^\n]*)>\n(.*?)\n<\/untrusted-evidence>/gs)
  return [...items].flatMap(([, attributes = '', body = '']) => {
    const source = {
      sourceId: attributeOf(attributes, 'source-id'),
      label: attributeOf(attributes, 'label'),
    }
    const segments = [...body.matchAll(/<source-item ([^\n]*)>\n(.*?)\n<\/source-item>/gs)]
    // Evidence without single items counts as one statement of the user. Promises are found in it,
    // but no requests.
    if (segments.length === 0)
      return {
        ...source,
        at: attributeOf(attributes, 'occurred-at'),
        from: '',
        isUser: true,
        text: body,
      }
    return segments.map(([, times = '', text = '']) => {
      const [, from = '', direction = ''] =
        /^\S+ (\S+) \((incoming|sent by user)\)/.exec(text) ?? []
      const own = from ? text.slice(text.indexOf('\n') + 1) : text
      const isUser = direction !== 'incoming'
      return { ...source, at: attributeOf(times, 'occurred-at'), from, isUser, text: own }
    })
  })
}

function attributeOf(attributes: string, name: string) {
  const [, value = ''] = new RegExp(`(?:^| )${name}="([^"]*)"`).exec(attributes) ?? []
  // The ampersand comes last, so that `&amp;lt;` gives the text `&lt;` and isn't decoded twice
  // into a bracket.
  return value
    .replaceAll('&lt;', '<')
    .replaceAll('&gt;', '>')
    .replaceAll('&#39;', "'")
    .replaceAll('&amp;', '&')
}

interface Candidates {
  candidates: { id: string; proposal: { text: string; sourceOccurredAt: string } }[]
}

/** What somebody later calls done is done, when it names the task. */
function reviewExcerpt({ prompt }: Model) {
  const { candidates } = jsonAfter<Candidates>(prompt, 'Candidate source review') ?? {
    candidates: [],
  }
  const said = saidIn(prompt)
  return {
    decisions: candidates.map(({ id, proposal }) => {
      // The wording must match to the letter, and the message must not be older than the task's
      // source. "Done: Call Ida" from the day before leaves the task unchanged.
      const done = said.find(
        ({ text, at }) =>
          text.includes(`Done: ${proposal.text}`) &&
          Date.parse(at) >= Date.parse(proposal.sourceOccurredAt),
      )
      return done
        ? {
            id,
            disposition: 'resolved',
            quote: `Done: ${proposal.text}`,
            sourceOccurredAt: done.at,
          }
        : { id, disposition: 'unchanged', quote: null, sourceOccurredAt: null }
    }),
  }
}
