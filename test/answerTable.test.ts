/*
 * Opens the real workspace window with an `AnswerTable` that stands in for chosen calls and sends
 * events to the page. One test mixes its answers with those of the application, the other sends
 * many events and checks what the page has heard.
 */
import { randomUUID } from 'node:crypto'
import { expect, test, vi } from 'vitest'
import { ProductError } from '../src/shared/errors/ProductError.ts'
import { AnswerTable } from './support/AnswerTable.ts'
import { makeHome } from './support/makeHome.ts'
import { openWorkspaceWindow } from './support/openWindow.ts'

const makeAnnouncement = (title: string) => ({
  id: randomUUID(),
  title,
  body: '',
  importance: 'normal' as const,
  startsAt: '2026-01-01T00:00:00.000Z',
  expiresAt: '2100-01-01T00:00:00.000Z',
  action: null,
  read: false,
  dismissed: false,
})

const makeNotice = (sequence: number) => ({
  conversationId: 'c1',
  event: {
    schemaVersion: 1 as const,
    runId: 'r1',
    mode: 'interactive' as const,
    sequence,
    occurredAt: new Date().toISOString(),
    parentRunId: null,
    type: 'assistant' as const,
    text: 'word ',
    partial: true,
  },
})

test('a screen shows what the table answers and sends, and the rest of the application as it is', async () => {
  const items = [makeAnnouncement('One')]
  const table = new AnswerTable({
    'announcements.get': () => ({
      availability: 'available',
      checkedAt: null,
      items,
      pendingCount: 0,
    }),
  })
  const { page, invoke, path } = await openWorkspaceWindow(await makeHome(), { table })
  const unread = (count: number) =>
    page.getByRole('button', { name: `Announcements, ${count} unread` }).waitFor()
  await unread(1)
  // The answer above reads `items` at each call, so the new one counts as soon as the page asks
  // again. The event itself carries nothing.
  items.push(makeAnnouncement('Two'))
  table.send('announcements.changed', {})
  await unread(2)
  // The table has no answer for this call, so it has to come from the application.
  expect(await invoke('workspace.current', {})).toMatchObject({ path })

  const answered: (number | string)[] = []
  const ask = () =>
    invoke('runtime.conversations.emptyTrash', { confirmation: 'empty-trash' }).then(
      ({ deletedCount }) => answered.push(deletedCount),
      (error: Error) => answered.push(/"message":"(.+?)"/.exec(error.message)![1]!),
    )
  let asked = 0
  table.answers['runtime.conversations.emptyTrash'] = async () => {
    const deletedCount = ++asked
    // The first call waits until the other two are answered, which proves that a slow answer
    // doesn't hold up later ones.
    if (deletedCount === 1) await vi.waitFor(() => expect(answered).toHaveLength(2))
    if (deletedCount === 2) throw new ProductError('conflict', 'Not now.')
    return { deletedCount }
  }
  await Promise.all([ask(), ask(), ask()])
  // `splice` takes out the answer that came last and leaves the first two, whose order is open.
  expect(answered.splice(2)).toEqual([1])
  expect(answered).toEqual(expect.arrayContaining(['Not now.', 3]))
})

test('a fast run reaches the page whole, in order and at its pace', async () => {
  const table = new AnswerTable()
  const { page } = await openWorkspaceWindow(await makeHome(), { table })
  await page.evaluate(() => {
    const heard: number[] = []
    window.tav.onRunEvent(({ event }) => heard.push(event.sequence))
    Object.assign(window, { heard })
  })
  const heard = () => page.evaluate(() => (window as unknown as { heard: number[] }).heard)
  // A page that has just been loaded again may not be reached yet.
  await expect
    .poll(async () => {
      // Sent again at each poll, so the page may hear 0 several times; `run` leaves these out.
      table.send('runtime.event', makeNotice(0))
      return heard()
    })
    .toContain(0)
  const events = Array.from({ length: 500 }, (_, index) => makeNotice(index + 1))
  const start = performance.now()
  await table.sendAll('runtime.event', events, 500)
  // A table that sent all 500 in one burst would fail here.
  expect(performance.now() - start).toBeGreaterThan(990)
  const run = async () => (await heard()).filter((sequence) => sequence > 0)
  // Comparing the whole list finds events that are lost, doubled or out of order.
  await expect.poll(run).toEqual(events.map(({ event }) => event.sequence))
})
