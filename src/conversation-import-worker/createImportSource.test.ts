/*
 * Runs the same expectations against each kind of sample source, through the adapter that
 * createImportSource returns. The first group writes many conversations and checks that listing
 * and extraction give them back. The second damages, moves or links a single file after it was
 * listed and extracted once, then extracts it again through the same adapter.
 */
import { appendFile, readFile, rename, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { describe, expect, test } from 'vitest'
import { makeConversations, type SampleExchange } from '../../test/imports/makeConversations.ts'
import { sampleSources } from '../../test/imports/sampleSources.ts'
import { makeTestFolder } from '../../test/support/makeTestFolder.ts'
import type { ImportSourceAdapter } from '../shared/conversations/ImportSourceAdapter.ts'
import { ProductError } from '../shared/errors/ProductError.ts'
import { importCandidateQuerySchema } from '../shared/records/conversationImports.ts'
import { createImportSource } from './createImportSource.ts'

describe.each(sampleSources)('$sourceId, $generation files', ({ sourceId, write }) => {
  test('every conversation is found by its project, and says what was said', async () => {
    const conversations = makeConversations(120)
    const written = await write(await makeTestFolder(), conversations)
    const source = createImportSource({ sourceId, ...written })
    expect((await source.inspect()).status).toBe('available')

    const { items, discoveredConversationCount } = await source.listContainers()
    expect(discoveredConversationCount).toBe(120)
    // The order matters here: projects are expected with the latest first. A ChatGPT export has
    // just one container for all its conversations.
    expect(items.map(({ name }) => name)).toEqual(
      sourceId === 'chatgpt-export' ? ['ChatGPT conversations'] : ['garden', 'kitchen', 'cellar'],
    )
    const candidates = await listAll(
      source,
      items.map(({ containerId }) => ({ sourceId, containerId })),
    )
    // Both sides are sorted because candidates arrive container by container, not in the order
    // they were made.
    expect(candidates.map(({ title }) => title).sort()).toEqual(
      conversations.map(({ title }) => title).sort(),
    )

    for (const { title, exchanges } of conversations.slice(0, 3)) {
      const candidate = candidates.find((candidate) => candidate.title === title)!
      const { messages, extractionStatus } = await source.extract(candidate.externalConversationId)
      expect(extractionStatus).toBe('complete')
      expect(
        messages
          .filter(({ text }) => text !== '/clear')
          .map(({ role, text, occurredAt }) => ({ role, text, occurredAt })),
      ).toEqual(exchanges.flatMap(messagesOf))
    }
  })
})

// ChatGPT exports are left out of these tests, which alter the one file that belongs to a
// conversation.
describe.each(sampleSources.filter(({ sourceId }) => sourceId !== 'chatgpt-export'))(
  '$sourceId, $generation files',
  ({ sourceId, write }) => {
    // Keeps the conversation's id from before the change, so extract meets the altered file
    // without listing again. The messages in before are the baseline.
    const openOne = async () => {
      const written = await write(await makeTestFolder(), makeConversations(1))
      const source = createImportSource({ sourceId, ...written })
      const [container] = (await source.listContainers()).items
      const [candidate] = await listAll(source, [container!])
      const extract = () => source.extract(candidate!.externalConversationId)
      return { path: written.paths[0]!, before: await extract(), extract }
    }

    test('a file that is still being written is read as far as it is whole', async () => {
      const { path, before, extract } = await openOne()
      const text = await readFile(path, 'utf8')
      // Cutting 20 characters off the end leaves the last record broken, hence exactly one
      // malformed record. Only the first message is compared, since later ones may be lost with
      // the cut.
      await writeFile(path, text.slice(0, -20))
      const { messages, extractionStatus, malformedRecordCount } = await extract()
      expect({ extractionStatus, malformedRecordCount }).toEqual({
        extractionStatus: 'partial',
        malformedRecordCount: 1,
      })
      expect(messages[0]).toEqual(before.messages[0])
    })

    test('rubbish, wrong types and endless lines cost no message', async () => {
      const { path, before, extract } = await openOne()
      // The first and last of these don't parse. The second is valid JSON but no object, and the
      // third is an object whose fields have the wrong types.
      const strange = [
        '[1,2',
        '7',
        '{"type":3,"message":[],"payload":"x","timestamp":{}}',
        '\u0000\u00ff',
      ]
      // At 9 MiB this line is above the 8 MiB that readJsonLines allows by default.
      const long = JSON.stringify({ type: 'other', picture: 'A'.repeat(9 * 1024 * 1024) })
      await appendFile(path, `${[...strange, long].join('\n')}\n`)
      const { messages, extractionStatus, sourceRecordCount } = await extract()
      expect(messages).toEqual(before.messages)
      expect(extractionStatus).toBe('partial')
      // Four strange lines and the long one make five; unreadable records still count as source
      // records.
      expect(sourceRecordCount).toBe(before.sourceRecordCount + 5)
    })

    test('a file that went away, or became a link, is not read', async () => {
      const { path, extract } = await openOne()
      const elsewhere = join(await makeTestFolder(), 'elsewhere')
      await rename(path, elsewhere)
      await expect(extract()).rejects.toBeInstanceOf(ProductError)
      // The link leads to the intact conversation, so a refusal here is due to the link and not to
      // the content.
      await symlink(elsewhere, path)
      await expect(extract()).rejects.toBeInstanceOf(ProductError)
    })
  },
)

/**
 * Follows the cursor until a page has none, since one page needn't hold a whole container.
 */
async function listAll(source: ImportSourceAdapter, containers: object[]) {
  const candidates = []
  for (const container of containers) {
    let cursor: string | null = null
    do {
      const query = importCandidateQuerySchema.parse({ ...container, scope: 'all', cursor })
      const page = await source.list(query)
      candidates.push(...page.items)
      cursor = page.nextCursor
    } while (cursor)
  }
  return candidates
}

/**
 * One exchange gives two messages in the order they were said, with times as ISO text to match the
 * extracted ones.
 */
function messagesOf({ question, answer, askedAt, answeredAt }: SampleExchange) {
  return [
    { role: 'user', text: question, occurredAt: askedAt.toISOString() },
    { role: 'assistant', text: answer, occurredAt: answeredAt.toISOString() },
  ]
}
