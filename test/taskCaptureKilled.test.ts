/*
 * Kills the application in the middle of a task capture and checks that the next start makes up
 * for it. A round adds four mails with a promise each, runs the capture, waits for a first trace
 * on disk, kills the process and starts it again on the same data folder. A second capture must
 * then leave one open task for each promise so far, and what the user edited in between must stay.
 */
import { existsSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import { changeMailbox } from './agents/sources/mailbox.ts'
import { startAgents } from './agents/startAgents.ts'
import { david } from './agents/story/people.ts'
import { builtApplication } from './support/builtApplication.ts'
import { identity, makeHome } from './support/makeHome.ts'
import { runApplication } from './support/runApplication.ts'

const address = 'anna.berg@birkholm.example'
/** Whole runs are waited for. */
const patience = { timeout: 300_000, interval: 100 }

const built = builtApplication()

test('killed while it places tasks, and the user goes on: each promise has one task in the end', async () => {
  const agents = await startAgents({
    mail: [{ service: 'gmail', address, messages: [] }],
    calendar: [{ service: 'google', address, events: [] }],
  })
  const home = await makeHome()
  const workspace = join(home, 'Work')
  const start = async () => {
    const application = runApplication(built.program, join(home, 'data'), undefined, agents)
    await application.nextPage()
    return application
  }
  let application = await start()
  await application.invoke('workspace.create', { path: workspace, personalization: identity })
  await application.invoke('connectors.catalog', { refresh: true, providerId: 'anthropic' })
  const saved = (path: string) => join(workspace, '.tav/obligations', path)
  // A folder that isn't there yet counts as zero. Subfolders count too, so a new one raises the
  // number before it holds a file.
  const count = (path: string) =>
    existsSync(path) ? readdirSync(path, { recursive: true }).length : 0
  const moments: [string, () => number][] = [
    ['the first candidate', () => count(saved('candidates'))],
    ['the first task', () => count(join(workspace, 'vault'))],
    ['the receipt', () => count(saved('receipts'))],
  ]
  let promised = 0
  const edited = new Map<string, string>()
  // Going through the moments twice makes the kill hit folders with earlier work in them as well.
  // Six rounds of four mails make 24 promises, numbered on from round to round: chair 5 is the
  // first of the second round.
  for (const [moment, measure] of [...moments, ...moments]) {
    changeMailbox(agents.world, { service: 'gmail', address }, (messages) => {
      for (let index = 0; index < 4; index++) {
        promised++
        const text = `I will paint chair ${promised}.`
        messages.push({ at: 'today-1 10:00', to: [david], subject: `Chair ${promised}`, text })
      }
    })
    const before = measure()
    await vi.waitFor(
      () => application.invoke('routines.runNow', { routineId: 'task-capture' }),
      patience,
    )
    // Looks again after a millisecond, so that the kill comes close behind the first new entry.
    while (measure() <= before) await wait(1)
    application.kill()
    // The old process has to be gone before another one opens the same data.
    await application.ended

    application = await start()
    const tasks = async () => (await application.invoke('obligations.week', {})).open
    // The user doesn't wait for the capture.
    const early = await vi.waitFor(tasks, patience)
    const task = early.find(({ text }) => !text.startsWith('Mine'))
    // After an early kill there may be no unedited task yet; the round then goes on without an
    // edit.
    if (task) {
      const { obligationId, revision: expectedRevision, text } = task
      const patch = { text: `Mine: ${text}` }
      await application.invoke('obligations.update', { obligationId, expectedRevision, patch })
      edited.set(obligationId, patch.text)
    }
    const all = Array.from({ length: promised }, (_, index) => index + 1)
    // It would go on by itself in a minute or two.
    await vi.waitFor(
      () => application.invoke('routines.runNow', { routineId: 'task-capture' }),
      patience,
    )
    await vi.waitFor(async () => {
      const chairs = (await tasks()).map(({ text }) => Number(/chair (\d+)/.exec(text)?.[1]))
      expect(
        chairs.sort((a, b) => a - b),
        moment,
      ).toEqual(all)
      const { items } = await application.invoke('obligations.review.all', {
        cursor: null,
        limit: 100,
      })
      expect(items).toEqual([])
    }, patience)
    const open = await tasks()
    // Edits of earlier rounds are checked again, since each further capture could overwrite them.
    for (const [id, text] of edited)
      expect(open.find(({ obligationId }) => obligationId === id)?.text).toBe(text)
  }
})
