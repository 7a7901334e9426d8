/*
 * Leads two runs through the registry of active runs, with questions, answers and a redirect, and
 * then ends the first twice. It checks what is kept meanwhile and that nothing of the ended run
 * can be found afterwards.
 */
import { expect, test, vi } from 'vitest'
import { makeActiveRun } from '../../../test/support/conversations.ts'
import { ActiveConversationRuns } from './ActiveConversationRuns.ts'

test('a run keeps what the user said in it, and gives its lease back once', () => {
  const runs = new ActiveConversationRuns()
  const lease = { release: vi.fn() }
  runs.begin(makeActiveRun({ runId: 'a', lease }), 'Close the task')
  runs.begin(makeActiveRun({ runId: 'b', conversationId: 'other' }), 'Hello')
  const questions = [
    { id: 'which', title: 'Which one?', options: ['Rent', 'Taxes'] },
    { id: 'sure', title: 'Are you sure?', options: [] },
  ]
  runs.ask('a', 'request', questions)
  // An id that was never asked is passed over. The first answer also closes the request, so the
  // next one finds no questions and adds nothing.
  runs.answer('a', 'request', { sure: ['Yes'], unknown: ['No'] })
  runs.answer('a', 'request', { which: ['Rent'] })
  expect(runs.statements('a')).toEqual([
    { question: null, text: 'Close the task' },
    { question: 'Are you sure?', text: 'Yes' },
  ])
  runs.guide('a', 'message')
  expect(runs.guidedMessage('a')).toBe('message')
  expect(runs.ofWorkspace('home').map(({ runId }) => runId)).toEqual(['a', 'b'])

  expect(runs.end('a')).toMatchObject({ conversationId: 'talk' })
  expect(runs.end('a')).toBeUndefined()
  expect(lease.release).toHaveBeenCalledOnce()
  expect(runs.ofConversation('home', 'talk')).toBeUndefined()
  expect(runs.statements('a')).toEqual([])
})
