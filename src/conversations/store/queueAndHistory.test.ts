/*
 * Drives the message queue and the prompt history to their limits, then reads them through
 * reopened stores to see that the results have lasted.
 */
import { expect, test } from 'vitest'
import { makeQueuedMessage } from '../../../test/support/conversations.ts'
import { makeConversationStores } from '../../../test/support/makeConversationStores.ts'
import type { StoredQueuedMessage } from '../../shared/records/conversations.ts'

/** Twenty in each conversation, the later ones queued earlier. */
const makeMessage = (number: number, facts: Partial<StoredQueuedMessage> = {}) =>
  makeQueuedMessage({
    id: `message-${number}`,
    conversationId: `talk-${Math.floor(number / 20)}`,
    queuedAt: new Date(Date.UTC(2030, 4, 1, 8, 0, 200 - number)).toISOString(),
    ...facts,
  })

test('queued messages wait in order, up to a limit, until they are sent or removed', async () => {
  const { queue, reopen } = await makeConversationStores()
  for (let number = 0; number < 100; number++) await queue.enqueue('home', makeMessage(number))
  // Numbers 0 to 99 fill talk-0 to talk-4 with 20 messages each. Message 5 is there already, the
  // next would be the 21st in talk-1, and the last belongs to talk-5, which has room, so the total
  // of 100 stops it.
  for (const [message, reason] of [
    [makeMessage(5), 'Queued message already exists'],
    [makeMessage(100, { conversationId: 'talk-1' }), /can hold up to 20 queued messages/],
    [makeMessage(100), /message queue is full/],
  ] as const) {
    await expect(queue.enqueue('home', message)).rejects.toThrow(reason)
  }
  await expect(queue.update('home', 'message-3', ' ')).rejects.toMatchObject({
    code: 'validation-failed',
  })
  expect(await queue.update('home', 'message-3', 'Another')).toMatchObject({ prompt: 'Another' })
  expect(await queue.remove('home', 'message-4')).toBe(true)
  expect(await queue.remove('home', 'message-4')).toBe(false)
  expect(await queue.clearConversation('home', 'talk-1')).toBe(20)

  const later = reopen().queue
  const waiting = await later.list('home', 'talk-0')
  // Ordered by queuedAt and not by arrival: message-0 came first but has the latest time, 200 ms
  // past the hour.
  expect(waiting.map(({ id }) => id).slice(-4)).toEqual([3, 2, 1, 0].map((n) => `message-${n}`))
  expect(await later.list('home', 'talk-1')).toEqual([])
  expect(await later.find('home', 'message-3')).toMatchObject({ prompt: 'Another' })
})

test('the composer keeps the latest prompts, each once in a row and four megabytes at most', async () => {
  const { history, reopen } = await makeConversationStores()
  const sent = ['a', 'a', 'b', ' \n', 'a']
  const stored = await Promise.all(sent.map((text) => history.append('home', text)))
  // The second a repeats its neighbour and the blank text is refused, while the last a follows b.
  // All five start at once, so the answers also show that they are handled in order.
  expect(stored).toEqual([true, false, true, false, true])
  expect(await history.read('home')).toEqual(['a', 'b', 'a'])

  for (let number = 0; number < 105; number++) await history.append('home', `prompt ${number}`)
  const items = await reopen().history.read('home')
  // 3 and 105 make 108 prompts, so the first 8 go: a, b, a and prompt 0 to prompt 4.
  expect([items.length, items[0], items.at(-1)]).toEqual([100, 'prompt 5', 'prompt 104'])
  expect(await history.read('home', 2)).toEqual(['prompt 103', 'prompt 104'])

  // This letter takes two bytes in UTF-8, so each prompt has about 1.8 million: two fit into four
  // megabytes, three don't. Counted in characters, all three would fit.
  const long = 'ä'.repeat(900_000)
  for (const end of ['1', '2', '3']) await history.append('home', long + end)
  expect((await history.read('home')).map((text) => text.at(-1))).toEqual(['2', '3'])
})
