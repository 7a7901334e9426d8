/*
 * Checks which rules speak up for which text, that only new or changed paragraphs count, and that
 * long runs of one sign stay quick.
 */
import { expect, test } from 'vitest'
import { cpuTime } from '../../test/support/cpuTime.ts'
import { inspectAssertions } from './inspectAssertions.ts'

const inspect = (proposedMarkdown: string, currentMarkdown: string | null = null) =>
  inspectAssertions({
    runId: 'run',
    toolName: 'memory_patch',
    targetKey: 'plan',
    currentMarkdown,
    proposedMarkdown,
  }).map(({ ruleId, pointer }) => `${pointer} ${ruleId.replace('assertion.', '')}`)

test.each([
  ['All invoices were paid.', ['unscoped-absolute', 'status-is-not-proof']],
  ['All invoices were paid. Source: bank statement', []],
  ['The best option is [[Pier]].', ['superlative']],
  ['Across the records reviewed, none were late.', []],
  ['We found 1,200 issues, up 12% at $3.', ['finding-count-without-run', 'unsourced-figure']],
  ['The policy requires it, says Now.md.', ['rule-without-source', 'generated-summary-only']],
])('%s', (text, rules) => {
  // The rules come in the order of the rule list, not of the text, and once per block: 12% and $3
  // together give one unsourced-figure.
  expect(inspect(text)).toEqual(rules.map((rule) => `changed block 1 ${rule}`))
})

test('only what is added or changed counts', () => {
  const [paid, sent] = ['It was paid.', 'It  was sent.']
  expect(inspect(`${sent}\n\n${paid}`, `${paid}\r\n\r\nit was sent.`)).toEqual([])
  // The old text has one such paragraph, so the second copy is new. It is still block 1, as only
  // changed blocks are numbered.
  expect(inspect(`${paid}\n\n${paid}`, paid)).toEqual(['changed block 1 status-is-not-proof'])
})

test.each(['[', '1,'])('a text full of %s is looked through in a moment', (sign) => {
  expect(cpuTime(() => inspect(sign.repeat(200_000)))).toBeLessThan(5000)
})
