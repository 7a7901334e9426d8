import { randomUUID } from 'node:crypto'
import type { PictureEvidence } from '../../../src/shared/records/workingPicture.ts'
import type { Model, Rule } from './Model.ts'

/** How a model finds priorities: who asks for something soon comes first. */
export const prioritiesHabits: Rule[] = [
  { when: "Prepare the user's executive priorities", does: (model) => findPriorities(model) },
]

/** What a model makes of its evidence that it shouldn't. */
export interface PriorityFaults {
  /** In place of what stands in the evidence. */
  quote?: string
  /** Of a record that nobody has given it. */
  evidenceId?: string
  title?: string
  /** How many it names; it may name three. */
  count?: number
}

export function findPriorities({ prompt }: Pick<Model, 'prompt'>, faults: PriorityFaults = {}) {
  const found = evidenceIn(prompt)
    .filter(({ kind }) => kind !== 'user' && kind !== 'commitment')
    .flatMap((item) =>
      requestsIn(item).map((quote) => ({ item, quote, urgency: urgencyOf(quote) })),
    )
    .sort((a, b) => b.urgency - a.urgency)
  const first = new Map(found.toReversed().map((one) => [one.item.id, one]))
  const chosen = found.filter((one) => first.get(one.item.id) === one).slice(0, faults.count ?? 3)
  return {
    summary: chosen.length ? `${chosen.length} people wait for a decision.` : '',
    priorities: chosen.map(({ item, quote }) => ({
      id: randomUUID(),
      title: (faults.title ?? item.title.replace(/^Re: /, '')).slice(0, 80) || 'Untitled',
      reason: 'Somebody waits for this.',
      nextAction: quote.startsWith('{') ? 'Prepare for it.' : `Answer: ${quote}`.slice(0, 180),
      evidenceIds: [faults.evidenceId ?? item.id],
      grounding: [{ evidenceId: faults.evidenceId ?? item.id, quote: faults.quote ?? quote }],
      origin: 'inferred',
      pinned: false,
    })),
    missingContext: null,
  }
}

export function evidenceIn(prompt: string): PictureEvidence[] {
  const [, text = '[]'] = /<evidence>(.*?)<\/evidence>/s.exec(prompt) ?? []
  return JSON.parse(text)
}

/** A meeting matters by itself, though less than what somebody asks for. */
function requestsIn({ kind, text }: PictureEvidence) {
  const asked = /[^.!?:\n]*\b(?:[Cc]ould you|need from you|would appreciate)\b[^.!?\n]*[.!?]?/g
  const requests = text.match(asked) ?? []
  const found = requests.length || kind !== 'meeting' ? requests : [text.slice(0, 100)]
  return found.map((quote) => quote.trim()).filter(({ length }) => length >= 20)
}

function urgencyOf(quote: string) {
  if (/\b(today|tonight|tomorrow)\b/i.test(quote)) return 2
  return /\b(week|monday|tuesday|wednesday|thursday|friday)\b/i.test(quote) ? 1 : 0
}
