/*
 * Runs whole mails through convertMailHtml and compares both results, the plain text and the
 * Markdown, which are made from the same cleaned HTML. A second table feeds it repetitive input
 * near the size limit, to show that time and length stay bounded.
 */
import { expect, test } from 'vitest'
import { cpuTime } from '../../../../test/support/cpuTime.ts'
import { convertMailHtml } from './convertMailHtml.ts'

// In the first case the body tag ends the skipping of a head that is never closed, and the
// javascript link keeps its words but loses its address, as only http, https, mailto and tel are
// kept.
test.each([
  {
    name: 'only what is shown, with links that lead to pages',
    html: `<html><head><title>News</title><style>p{}</style><body><p>Dear <b>Ada</b>,<p style="color:red;display: none">Buy!</p>
      <a href="javascript:alert(1)">one</a> <a href="https://b.example/?a=1&amp;b=2">two</a> <a href="https://c.example"><img src="x.png"></a><!-- no -->`,
    text: 'Dear Ada,\n\none two',
    markdown: 'Dear **Ada**,\n\none [two](https://b.example/?a=1&b=2)',
  },
  {
    name: 'a table that only places things as paragraphs',
    html: '<table><tr><td>Ada</td><td>Lovelace</td></tr><tr><td>London</td></tr></table>',
    text: 'Ada Lovelace\nLondon',
    markdown: 'Ada\n\nLovelace\n\nLondon',
  },
  {
    name: 'a table with headings as one',
    html: '<table><tr><th>Na|me</th><th>Sum</th></tr><tr><td><p>Ada</p><p>Ben</p></td><td></td></tr></table>',
    text: 'Na|me Sum\n\nAda\n\nBen',
    markdown: '| Na\\|me | Sum |\n| --- | --- |\n| Ada Ben |  |',
  },
  {
    name: 'emphasis by styles, and numbers of a list',
    html: '<span style="font-weight:700;font-style:italic">Now</span><ol start="3"><li>three<li>four</ol>',
    text: 'Now\n 3. three\n 4. four',
    markdown: '***Now***\n\n3. three\n4. four',
  },
])('a mail has $name', ({ html, text, markdown }) => {
  expect(convertMailHtml(html)).toEqual({ text, markdown })
})

test.each([
  { name: 'a table of thousands of rows', html: '<tr><td>aaaa</td><td>bbbb</td>', open: '<table>' },
  { name: 'an endless list', html: '<li>x', open: '<ol>' },
  { name: 'one long gap', html: '\u00a0', open: 'x' },
  { name: 'a cell with a long gap', html: '\u00a0', open: '<table><tr><th>a</th></tr><tr><td>x' },
  { name: 'tags within tags', html: '<table><tr><td><div>', open: '' },
  { name: 'quotes within quotes', html: 'x<br>', open: '<blockquote>'.repeat(90) },
])('$name is read in a moment', ({ html, open }) => {
  // repeat drops the fraction of the count: the row of 30 characters comes 16,666 times.
  const mail = `${open}${html.repeat(500_000 / html.length)}The end`
  let text = ''
  expect(cpuTime(() => (text = convertMailHtml(mail).text))).toBeLessThan(5000)
  // Spaces don't count as letters while cleaning, so the final cut is what keeps this bound.
  expect(text.length).toBeLessThanOrEqual(60_000)
})
