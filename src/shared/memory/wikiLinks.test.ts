/*
 * Tests how wiki links are found, masked and rewritten, mostly on one shared page that mixes real
 * links with code, comments and malformed links. Finding and rewriting run over the same page, so
 * their differences show. The last test compares the finder with a simple pattern on generated
 * texts and then bounds its processor time.
 */
import { expect, test } from 'vitest'
import { cpuTime } from '../../../test/support/cpuTime.ts'
import { maskMarkdownCode } from './maskMarkdownCode.ts'
import { replaceLinks } from './replaceLinks.ts'
import { extractWikiLinks, hasEmptyWikiLink, rewriteWikiLinks } from './wikiLinks.ts'

/**
 * The three tildes inside the block do not close it, because it was opened with four.
 */
const page = `[[ People/Ada #Work|Ada]] and ![[Chart.md]], [[Chart.md]] again
\`[[code]]\` \`\` [[a \` b]] \`\` lone \` [[After tick]] [[#]] [[|x]] [[x#]] [[]]
<!-- [[hidden]]
[[hidden]] --> [[After comment]]
~~~~ text
[[fenced]]
~~~
[[fenced]]
~~~~
    [[indented]]
\t[[indented]]
   \`\`\`
[[fenced]]
   \`\`\`\t
[[Last|one]]`

test('links outside code and comments are found, each target once', () => {
  expect(extractWikiLinks(page)).toEqual([
    'People/Ada',
    'Chart.md',
    'After tick',
    'After comment',
    'Last',
  ])
  expect(hasEmptyWikiLink(page)).toBe(true)
  expect(hasEmptyWikiLink('`[[]]` [[a]]')).toBe(false)
})

test('masking keeps the number of lines', () => {
  expect(maskMarkdownCode('a `b` c ` d\r\n```\nx\n```\ne <!-- f\ng --> h').join('')).toBe(
    'a  c ` d\n\n\n\ne \n h\n',
  )
})

test('rewriting changes the same links and nothing else', () => {
  // `target &&` hands an empty target back unchanged, so links such as `[[#]]` stay as they are.
  const rewritten = rewriteWikiLinks(page, (target) => target && `New/${target}`)
  // `[[x#]]` is rewritten although the finder above does not report it: its section is empty, but
  // it has a target.
  const expected = page
    .replace('[[ People/Ada #', '[[New/People/Ada#')
    .replaceAll('[[Chart.md]]', '[[New/Chart.md]]')
    .replace('[[After tick', '[[New/After tick')
    .replace('[[x#', '[[New/x#')
    .replace('[[After comment', '[[New/After comment')
    .replace('[[Last|', '[[New/Last|')
  expect(rewritten).toBe(expected)
  expect(rewriteWikiLinks('[[ a |b]]\r\n', (target) => target)).toBe('[[ a |b]]\r\n')
})

test('the bar of a link in a table is no part of its target', () => {
  const row = 'Plan | [[Plan\\|the plan]] | [[Plan]]\n'
  expect(extractWikiLinks(row)).toEqual(['Plan'])
  // The second link had no text of its own, so its old target is added as one, with the bar
  // escaped for the table.
  expect(replaceLinks(row, () => 'A/Plan')).toBe(
    'Plan | [[A/Plan\\|the plan]] | [[A/Plan\\|Plan]]\n',
  )
  expect(replaceLinks('[[Plan|it]] [[Plan]]', () => 'A/Plan')).toBe('[[A/Plan|it]] [[A/Plan|Plan]]')
})

test('finding links agrees with a plain search and stays fast on hostile text', () => {
  const plain = /!?\[\[([^\]|#]+)(?:#[^\]|]+)?(?:\|[^\]]+)?\]\]/g
  // A fixed seed gives the same samples on each run, so a failure can be repeated.
  let seed = 7
  for (let sample = 0; sample < 20_000; sample += 1) {
    let text = ''
    // Counts down to 0 inclusive, so a sample has 1 to 14 pieces.
    for (let length = sample % 14; length >= 0; length -= 1) {
      seed = (seed * 48271) % 2147483647
      text += ['[[', '[', ']]', ']]', ']', '|', '#', 'a', 'b', ' ', 'c'][seed % 11]
    }
    const targets = [...text.matchAll(plain)].map((match) => match[1]!.trim()).filter(Boolean)
    expect(extractWikiLinks(text), text).toEqual([...new Set(targets)])
  }
  const spent = cpuTime(() => {
    for (const hostile of ['[[', '[[a#', '[[#', '[[a', '[[#|', '`` ` ', '`<'])
      extractWikiLinks(`x ${hostile.repeat(50_000)}|]]`)
  })
  expect(spent).toBeLessThan(2000)
})
