/*
 * Checks that quotes are found despite other quotation marks and white space, are returned in the
 * source's own characters, and are searched for quickly in long repetitive texts.
 */
import { expect, test } from 'vitest'
import { cpuTime } from '../../test/support/cpuTime.ts'
import { findQuote } from './findQuote.ts'

const source = 'She said:\n “I’ll send the\r\n\tplan (v2.*) by Friday”,\u00a0and left. <b>Now</b>'

test.each<[string, string | null]>([
  [` "I'll send the plan`, '“I’ll send the\r\n\tplan'],
  ['plan (v2.*) by Friday", and', 'plan (v2.*) by Friday”,\u00a0and'],
  ['<b>Now<\\/b>', '<b>Now</b>'],
  ["I'll send a plan", null],
  ['I’llsend', null],
  [' \n', null],
])('the quote %j stands there as %j', (quote, words) => {
  expect(findQuote(source, quote)).toBe(words)
})

test('a text that is made to be slow holds nobody up', () => {
  const spent = cpuTime(() => {
    const spaces = ' '.repeat(1000)
    // The source offers a near match at many places but holds no 'b', so the search cannot succeed
    // early.
    expect(findQuote(`a${spaces}`.repeat(2000), `${'a '.repeat(900)}b`)).toBeNull()
    expect(findQuote('a '.repeat(1_000_000), `b ${'a '.repeat(900)}`)).toBeNull()
  })
  expect(spent).toBeLessThan(2000)
})
