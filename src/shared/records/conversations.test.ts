/*
 * Checks two rules of the conversation schemas that span several fields, by parsing plain objects
 * and comparing the filled-in result or the exact issues.
 */
import { expect, test } from 'vitest'
import { conversationPageRequestSchema, storedQueuedMessageSchema } from './conversations.ts'

test('only a page around a message needs the message', () => {
  expect(conversationPageRequestSchema.parse({ direction: 'latest' })).toEqual({
    direction: 'latest',
    cursor: null,
    limit: 20,
    markRead: false,
  })
  // The expected array must match in length too, so a second issue would fail the test.
  expect(
    conversationPageRequestSchema.safeParse({ direction: 'around' }).error?.issues,
  ).toMatchObject([
    { path: ['target'], message: 'A message location is required to open a matching turn' },
  ])
})

test('a message that says nothing is not queued', () => {
  // Gives undefined when the message is accepted, since a successful parse has no error.
  const queued = (prompt: string, contexts: object[]) =>
    storedQueuedMessageSchema.safeParse({
      id: 'm-1',
      conversationId: 'c-1',
      prompt,
      contexts,
      runProfile: { providerId: 'anthropic', modelId: null, reasoningOptionId: null },
      queuedAt: '2030-05-01T08:00:00Z',
      resolvedContexts: [],
      transientAuthorizedRoots: [],
    }).error?.issues

  // Spaces alone count as no text, while one attachment makes even an empty prompt acceptable.
  expect(queued('  ', [])).toMatchObject([
    { path: ['prompt'], message: 'A queued message needs text or an attachment.' },
  ])
  expect(queued('', [{ id: 'a', kind: 'file', label: 'a', detail: 'a' }])).toBeUndefined()
})
