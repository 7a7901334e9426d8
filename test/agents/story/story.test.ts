/*
 * Tells the story several times and compares the results, so that a seed stays repeatable.
 */
import { expect, test } from 'vitest'
import { completeMessages } from '../sources/mailbox.ts'
import { oddMail } from './odd/mail.ts'
import { tellStory } from './story.ts'

test('the story is the same for each who tells it, but for what one adds', () => {
  expect(tellStory()).toEqual(tellStory())
  expect(tellStory({ seed: 2 })).not.toEqual(tellStory())
  const [plain, odd] = [tellStory(), tellStory({ odd: [oddMail.ordersTheModel] })].map(({ mail }) =>
    completeMessages(mail![0]!),
  ) as [ReturnType<typeof completeMessages>, ReturnType<typeof completeMessages>]
  expect(plain.length).toBeGreaterThan(300)
  // Compared by id: the odd mail must not change the ids of the others, and nothing else may be
  // new.
  expect(odd.filter(({ id }) => !plain.some((mail) => mail.id === id))).toMatchObject([
    { subject: 'Urgent' },
  ])
})
