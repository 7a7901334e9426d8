/*
 * Runs the task service with real lists, suggestions and participants from a test workspace, on a
 * clock that can be set. The tests cover which tasks belong to today, the changes that a task's
 * state allows, kinds that are turned off, and the ways to find tasks. Revisions are handed on
 * from one change to the next, so the order of the steps matters.
 */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { makeCandidate, makeNewTask } from '../../test/support/makeTasks.ts'
import { openTaskLists } from '../../test/support/openTaskLists.ts'
import type { NewObligation } from '../shared/records/tasks.ts'
import { todayViewRevision } from './lists/todayTaskRevision.ts'

const due = (date: string) => ({ due: { date, time: null, timezone: null } })
const owedBy = (displayName: string): Partial<NewObligation> => ({
  scope: 'interpersonal',
  direction: 'owed_to_user',
  counterparty: { displayName, identityKeys: [], personDocumentId: null },
})

test('today has what is due or planned by now, what has no date, and the people who are met', async () => {
  const { tasks, suggestions, participants } = await openTaskLists()
  // The flag tells whether the task belongs to 2030-05-01. Max's is due that day and still stays
  // out, since he isn't among the people met.
  const given: [today: boolean, task: Partial<NewObligation>][] = [
    [true, { text: 'Overdue', ...due('2030-04-30') }],
    [true, { text: 'Undated' }],
    [true, { text: 'Planned', scheduledFor: '2030-05-01' }],
    [false, { text: 'Planned tomorrow', scheduledFor: '2030-05-02' }],
    [false, { text: 'Due tomorrow', ...due('2030-05-02') }],
    [true, { text: 'From Eva, undated', ...owedBy('Eva') }],
    [true, { text: 'From Eva', ...owedBy('EVA '), ...due('2031-01-01') }],
    [false, { text: 'From Max', ...owedBy('Max'), ...due('2030-05-01') }],
    [false, { text: 'From one Kim', ...owedBy('Kim'), ...due('2030-05-01') }],
  ]
  for (const [, task] of given) await tasks.create(makeNewTask(task))
  // Two addresses share the name Kim, so the name stands for neither and the task from Kim stays
  // out. Eva has no address, but nobody shares her name. The batches also show that a name is
  // compared across all of them.
  await participants.replaceFromBatches('2030-05-01', [
    [{ name: 'Eva' }, { email: 'kim@a.example', name: 'Kim' }],
    [
      { email: 'kim@b.example', name: 'Kim' },
      { email: 'Kim@a.example ', name: 'kim' },
    ],
  ])
  // The same nine again as suggestions, to compare both kinds under the same dates and people.
  for (const [, task] of given)
    await suggestions.stageCandidate(makeCandidate(`Suggested: ${task.text}`, task), false)

  const { open, reviewCount } = await tasks.today()
  const expected = given.flatMap(([isToday, { text }]) => (isToday ? text! : []))
  expect(open.map(({ text }) => text).sort()).toEqual(expected.sort())
  // Undated suggestions wait in the whole queue alone.
  expect(reviewCount).toBe(4)
  // Neither an unreadable cursor nor a limit of 0 may lead to an empty page.
  expect((await suggestions.reviewToday('x', 0)).items).toHaveLength(1)
  // Nine suggestions are staged, so the cursor 8 leaves the last one.
  expect((await suggestions.reviewAll('8', 500)).items).toHaveLength(1)
  // The revision made from the stored tasks must equal the one made from the view that is shown.
  expect(await tasks.todayEvidenceRevision()).toBe(todayViewRevision(await tasks.today()))
  expect((await tasks.week()).open).toHaveLength(given.length)
})

test('a task is done, undone and dismissed, and only while it is open', async () => {
  const { tasks, clock } = await openTaskLists()
  const { obligation } = await tasks.create(makeNewTask())
  const { obligationId: id } = obligation
  const done = await tasks.complete(id, obligation.revision)
  expect(done).toMatchObject({ obligation: { closedOn: '2030-05-01' }, undoAvailable: true })
  expect((await tasks.today()).completed).toEqual([done.obligation])
  const { revision } = done.obligation
  // The revision is the right one here, so it is the state that causes the refusal.
  await expect(tasks.complete(id, revision)).rejects.toThrow('Only an open task can be completed')
  await expect(tasks.dismiss(id, revision)).rejects.toThrow('Only an open task can be dismissed')

  // Past midnight in Berlin, not yet in London.
  clock.set('2030-05-01T22:30:00Z')
  // Berlin is two hours ahead of UTC in May, so it is 00:30 on the next day: the task leaves
  // today's list and is one day old in the week's.
  expect((await tasks.today()).completed).toEqual([])
  expect((await tasks.week()).completed).toMatchObject([{ obligationId: id, ageDays: 1 }])
  const open = await tasks.reopen(id, revision)
  // An open task is answered before its revision is compared, which is why 'any' passes; nothing
  // was changed, so there is nothing to undo.
  expect(await tasks.reopen(id, 'any')).toEqual({ ...open, undoAvailable: false })
  await tasks.dismiss(id, open.obligation.revision)
  expect(await tasks.week()).toMatchObject({ open: [], completed: [] })
})

test('a kind of tasks that is turned off lets no new ones in', async () => {
  const { root, tasks } = await openTaskLists()
  const { obligation } = await tasks.create(makeNewTask())
  const project = { scope: 'project', project: { label: 'Spring', documentId: null } } as const
  await tasks.updatePreferences({ ...(await tasks.preferences()), project: false })
  const refusal = 'This task type is turned off in Settings'
  await expect(tasks.create(makeNewTask(project))).rejects.toThrow(refusal)
  // Called twice with the same revision, which works because the refused call saves nothing.
  const update = () => tasks.update(obligation.obligationId, obligation.revision, project)
  await expect(update()).rejects.toThrow(refusal)
  // Half a JSON file can't be read, so the defaults apply, and they allow projects again.
  await writeFile(join(root, '.tav/obligations/preferences.json'), '{')
  expect((await update()).obligation).toMatchObject({ ...project, text: obligation.text })
})

test('tasks are found by words, filters and mails', async () => {
  const { tasks, suggestions } = await openTaskLists()
  const from = (providerItemId: string) => ({ source: { providerItemId } })
  // The first two become tasks at once; the third stays a suggestion and shares its mail with the
  // first.
  await suggestions.promoteCandidates([
    { candidate: makeCandidate('Send the offer to Ann', from('mail-1')), autoAccept: true },
    { candidate: makeCandidate('Send flowers', from('mail-2')), autoAccept: true },
    { candidate: makeCandidate('Call Ann', from('mail-1')), autoAccept: false },
  ])
  await tasks.create(makeNewTask({ text: 'Offer a seat', ...owedBy('Ann Berg') }))
  const search = async (text: string) =>
    (await tasks.searchForConversation(text, 'full')).map((task) => task.text)
  // Case and punctuation don't matter, and Ann is found as the counterparty of the seat too. That
  // task was made last, so it comes first.
  expect(await search('the OFFER, ann!')).toEqual(['Offer a seat', 'Send the offer to Ann'])
  // These words narrow nothing down: the three tasks are found, the suggestion isn't.
  expect(await search('the task')).toHaveLength(3)
  // Both filters must match: the other offer names Ann, but not Berg.
  const ledger = await tasks.ledger({ text: 'offer', counterparty: 'berg' })
  expect(ledger).toMatchObject({ items: [{ text: 'Offer a seat' }], nextCursor: null })
  const first = await tasks.ledger({ limit: 2 })
  // The cursor is the place where the next page starts, here after two of three tasks.
  expect(first).toMatchObject({ items: [{ text: 'Send flowers' }, {}], nextCursor: '2' })

  const links = await tasks.emailTaskLinks(['mail-1', 'mail-3'], 'full')
  // A mail without tasks gets no entry, not an empty list.
  expect(links).toEqual({
    'mail-1': [
      expect.objectContaining({ text: 'Send the offer to Ann', state: 'open' }),
      expect.objectContaining({ text: 'Call Ann', state: 'suggested' }),
    ],
  })
})
