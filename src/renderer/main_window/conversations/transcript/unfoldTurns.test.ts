/*
 * Calls unfoldTurns step after step, handing each result back as what is drawn, as long as a row
 * lists steps. Each letter is the run id of one turn.
 */
import { expect, test } from 'vitest'
import type { ConversationTurnView } from './ConversationTurnView.ts'
import { unfoldTurns } from './unfoldTurns.ts'

const turns = (text: string) => [...text].map((runId) => ({ runId }) as ConversationTurnView)

test.each([
  { name: 'from the end', all: 'abcdefghij', steps: ['ghij', 'cdefghij', 'abcdefghij'] },
  {
    name: 'from a match',
    all: 'abcdefghij',
    target: 'c',
    steps: ['cdef', 'cdefghij', 'abcdefghij'],
  },
  { name: 'a new turn first', all: 'abcdefgh', drawn: 'efg', steps: ['bcdefgh', 'abcdefgh'] },
  { name: 'without those that are gone', all: 'abcdef', drawn: 'efgh', steps: ['abcdef'] },
  { name: 'nothing', all: '', steps: [''] },
])('turns are drawn $name', ({ all, drawn = '', target, steps }) => {
  // With "efg" drawn of "abcdefgh", the new h takes one of the four places, so b, c and d come in
  // above.
  let shown = turns(drawn)
  for (const step of steps) {
    shown = unfoldTurns(turns(all), shown, target)
    expect(shown.map(({ runId }) => runId).join('')).toBe(step)
  }
})
