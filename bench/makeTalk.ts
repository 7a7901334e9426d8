/*
 * Makes whole conversations of a chosen length, each a record with its events, from text that
 * carries the conversation's number.
 */
import { makeConversationRecord, makeRun } from '../test/support/conversations.ts'

const exchangeCount = 6
const answerLength = 2400

export function makeTalk(number: number, exchanges = exchangeCount) {
  // Each exchange is a run of its own, and `flat` joins them in order. The run ids start at
  // `run-0` in every talk, so they are unique only within one.
  const events = Array.from({ length: exchanges }, (_, exchange) =>
    makeRun(
      `run-${exchange}`,
      [
        { type: 'user', text: makeText(300, number) },
        { type: 'assistant', text: makeText(answerLength, number), partial: false },
        { type: 'completed', sessionId: null },
      ],
      exchange,
    ),
  ).flat()
  const facts = { conversationId: `talk-${number}`, title: `Talk ${number}` }
  return { metadata: makeConversationRecord(facts), events }
}

/** Words that differ from conversation to conversation. */
export function makeText(length: number, number = 0) {
  return `zebra ${number} and some further words that say little. `
    .repeat(Math.ceil(length / 50))
    .slice(0, length)
}
