/*
 * Checks how a stored conversation becomes the single text attachment from which another model
 * goes on. A short conversation is told whole, a long one is thinned out turn by turn, and a text
 * above the byte limit loses its middle. In the long case each turn carries its own index, so the
 * kept turns can be compared as plain numbers.
 */
import { expect, test } from 'vitest'
import {
  makeConversation,
  makeConversationRecord,
  makeRun,
} from '../../../test/support/conversations.ts'
import type { ImportOrigin } from '../../shared/records/conversations.ts'
import { boundContinuationText, buildContinuationPackage } from './buildContinuationPackage.ts'

/** The numbers of the questions that the package holds. */
function questionsIn(content = '') {
  // The numbers keep the order of the text, so a comparison also catches turns out of place or
  // told twice.
  return [...content.matchAll(/Question (\d+)/g)].map(([, number]) => Number(number))
}

test('a short conversation is told whole, with what it is and where it comes from', async () => {
  const { metadata, events } = makeConversation(1, { title: 'Boats' })
  // An answer without an end still counts as a message, the third one here.
  const fragment = { type: 'assistant', text: 'Half a', partial: true } as const
  const cut = [...events, ...makeRun('run-1', [fragment])]
  const told = (await buildContinuationPackage({ metadata, events: cut }))!
  expect(told).toMatchObject({
    label: 'Boats — conversation history',
    detail: '3 visible messages from Tavrin; opening, relevant, and recent turns supplied',
    truncated: false,
    visibility: 'internal',
  })
  expect(told.content.split('\n\n')).toEqual([
    expect.stringMatching(/^READ-ONLY CONVERSATION HISTORY\nSource: Tavrin's local .*authority/s),
    'USER:\nQuestion 0',
    '---',
    'ASSISTANT:\nAnswer 0',
    '---',
    'ASSISTANT:\nHalf a',
  ])

  const importOrigin = { sourceDisplayName: 'ChatGPT', containerLabel: 'Export' } as ImportOrigin
  const imported = { metadata: { ...metadata, importOrigin }, events }
  expect((await buildContinuationPackage(imported))!.content).toMatch(
    /^READ-ONLY IMPORTED CONVERSATION HISTORY\nSource: ChatGPT \/ Export\n/,
  )
  expect(await buildContinuationPackage({ metadata, events: [] })).toBeNull()
})

test('of a long one, the beginning, the end and what the message is about', async () => {
  const { metadata } = makeConversation()
  const events = Array.from({ length: 100 }, (_, number) => {
    const words = number % 2 === 0 ? ' about sailboats' : ''
    const text = `Question ${number}${words}${number === 4 ? ' in Hamburg' : ''}`
    return makeRun(`run-${number}`, [{ type: 'user', text }])
  }).flat()
  const range = (from: number, to: number) =>
    Array.from({ length: to - from }, (_, index) => from + index)

  // “The” and “of” have fewer than four letters, so only “boats” and “hamburg” are looked for, in
  // turns 4 to 59. Turn 4 has both and scores 2; the other 19 of 20 places go to the latest even
  // turns, 58 down to 22.
  const related = (await buildContinuationPackage({ metadata, events }, 'The BOATS of Hamburg'))!
  // Both words count for more than one, and of the others the later ones were chosen.
  const latest = range(22, 60).filter((number) => number % 2 === 0)
  expect(questionsIn(related.content)).toEqual([...range(0, 5), ...latest, ...range(60, 100)])
  expect(related.truncated).toBe(true)

  // “boa” is part of “sailboats”, but too short to be looked for.
  const plain = (await buildContinuationPackage({ metadata, events }, 'And a boa?'))!
  expect(questionsIn(plain.content)).toEqual([...range(0, 4), ...range(60, 100)])
  const whole = { metadata: makeConversationRecord(), events: events.slice(0, 80) }
  expect(questionsIn((await buildContinuationPackage(whole))!.content)).toEqual(range(0, 80))
})

test('too long a text loses its middle, and no character is cut in two', () => {
  // With two bytes for each ü this makes 160,002 bytes: over the limit of 130,000, under the
  // default of 300,000.
  const text = `A${'ü'.repeat(80_000)}Z`
  const { content, truncated } = boundContinuationText(text, 130_000)
  expect(truncated).toBe(true)
  expect(Buffer.byteLength(content)).toBeLessThanOrEqual(130_000)
  expect(content).toMatch(/^Aü+\n\n\[Additional .*\]\n\nü+Z$/)
  expect(boundContinuationText(text)).toEqual({ content: text, truncated: false })
})
