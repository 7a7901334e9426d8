/*
 * Checks the texts that lists show for a document: its title, its preview, a project's status and
 * next step, and the summary that holds them together.
 */
import { expect, test } from 'vitest'
import { memoryDocument } from '../../../test/support/memoryDocument.ts'
import {
  documentTitle,
  memoryPreview,
  memoryStatusSummary,
  toMemorySummary,
} from './documentText.ts'
import { memorySummarySchema } from './memoryDocument.ts'

// In the last row 499 letters and an emoji make 501 code units. The cut at 500 would leave half
// the emoji, so that half goes too and 499 remain.
test.each([
  [{ title: ' Ada ' }, '# Heading', 'Ada'],
  [{ title: '  ' }, '## Part\n#\n# Heading \n', 'Heading'],
  [{ title: 7 }, '#tag', 'File'],
  [{}, `# ${'x'.repeat(499)}😀`, 'x'.repeat(499)],
])('title with %j and a body', (frontmatter, body, title) => {
  expect(documentTitle('Notes/File.MD', frontmatter, body)).toBe(title)
})

test('a preview is plain words', () => {
  const markdown = `# Heading
> **bold** [[People/Ada|Ada]] ![photo](a.png) [site](https://example.com) [[Plan#Part]]

\`\`\`js
code()
\`\`\`
~~end~~`
  expect(memoryPreview(markdown)).toBe('Heading bold Ada site Plan#Part end')
  const signs = `<!-- meeting:7 -->
- [ ] Call Ada
  - [X] Done

| Item | Owner |
| :--- | --- |
| Plan | Bob |

---
* * *
2 | 3`
  // Bars become spaces only in lines that begin with one, so "2 | 3" keeps its own.
  expect(memoryPreview(signs)).toBe('Call Ada Done Item Owner Plan Bob 2 | 3')
  const long = 'word '.repeat(400)
  expect(memoryPreview(long)).toBe(long.slice(0, 320))
  // The markup closes far beyond the short first piece, so the preview must be made from the
  // longer one, or the words inside would show.
  for (const markup of [`![a](${long})`, `\`\`\`\n${long}\`\`\``])
    expect(memoryPreview(`${markup} Hello`)).toBe('Hello')
  expect(memoryPreview(`[Ada](${long}) [[${long}|Bob]]`)).toBe('Ada Bob')
})

test('a project tells its status and next step', () => {
  const text = `---\nnext_action: Call *Ada*\n---\n# Launch\n\n## Status ##\n\nTwo\nlines\n\nMore\n## Now\nLater`
  expect(memoryStatusSummary(memoryDocument('Projects/Launch.md', text))).toEqual({
    status: 'Two lines',
    nextStep: 'Call Ada',
  })
  // The first matching heading decides, even with nothing below it: the text under "Now" is not
  // taken instead.
  const emptySection = memoryDocument('Projects/Launch.md', '## Status\n## Now\nLater')
  expect(memoryStatusSummary(emptySection)).toEqual({})
})

test('whatever a file holds, its summary is one that a list can carry', () => {
  const texts = [
    `---\nid: ${'9'.repeat(300)}\ncreatedAt: yesterday\nupdatedAt: 2030-05-01T09:00:00+02:00\n---\n`,
    '---\nid: 7\ntitle: [a]\npeople: Ada\nprojects: [3, "[[Launch]]"]\n---\n[[Ada]] [[Bob]]',
  ]
  const summaries = texts.map((text) => toMemorySummary(memoryDocument('Projects/.md', text)))
  expect(memorySummarySchema.array().parse(summaries)).toEqual(summaries)
  expect(summaries[0]).toMatchObject({ id: 'Projects/.md', updatedAt: '2030-05-01T09:00:00+02:00' })
  // Removing the extension from ".md" leaves nothing, so the whole file name becomes the title.
  expect(summaries[1]).toMatchObject({ title: '.md', links: ['Ada', 'Bob', '[[Launch]]'] })
})
