/*
 * Tests the Work view, where routines run and recommendations wait for a decision. The first three
 * tests answer the page from an AnswerTable and send it events, which lets them set delays,
 * refusals and the order of things exactly. The last two do without a table: they write notes into
 * a workspace, let the application change them, and compare the files on disk afterwards. What is
 * undone has to match the earlier text to the letter, and what the user has edited since has to
 * stay.
 */
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Locator, Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { ProductError } from '../src/shared/errors/ProductError.ts'
import type { MaintenanceDecision } from '../src/shared/records/maintenanceDecisions.ts'
import type { RoutineOccurrence } from '../src/shared/records/routineOccurrence.ts'
import { startAgents } from './agents/startAgents.ts'
import { AnswerTable } from './support/AnswerTable.ts'
import { dayAnswers } from './support/day/dayAnswers.ts'
import { decisions, history } from './support/day/routines.ts'
import { findAccessProblems } from './support/findAccessProblems.ts'
import { asksForJudgments, judgeFindings, patch } from './support/judgeFindings.ts'
import { makeHome } from './support/makeHome.ts'
import { openWindow, openWorkspaceWindow } from './support/openWindow.ts'

/**
 * Makes a run that lies as many hours back as its index says: 2 is two hours ago. A negative index
 * lies ahead, so -1 is newer than all the runs made from 0 upwards and belongs above them. The
 * times come after the example and replace its own.
 */
const run = (index: number): RoutineOccurrence => {
  const [example] = history
  const time = new Date(Date.now() - index * 3_600_000).toISOString()
  const times = { scheduledFor: time, startedAt: time, completedAt: time }
  return { ...example!, ...times, occurrenceId: `run ${index}`, message: `Result ${index}.` }
}
const streamId = crypto.randomUUID()

test('whoever reads in Work is not disturbed by runs that end, and stops only the run that is named', async () => {
  const runs = Array.from({ length: 130 }, (_, index) => run(index))
  const cancelled: string[] = []
  let delay = 0
  // The delay is read when an answer is asked for, so raising it slows down only the answers from
  // then on. setTimeout hands its third argument to resolve.
  const late = <T>(value: T) => new Promise<T>((resolve) => setTimeout(resolve, delay, value))
  const table = new AnswerTable({
    ...dayAnswers(),
    'routines.history': ({ cursor, limit }) => {
      // The cursor is the place to start from, written as text. With 130 runs and 50 at a time,
      // the pages start at 0, 50 and 100; from the last one 150 would be past the end, so there is
      // no next cursor.
      const start = Number(cursor ?? 0)
      const nextCursor = start + limit < runs.length ? String(start + limit) : null
      return late({ items: runs.slice(start, start + limit), nextCursor })
    },
    'routines.occurrence': ({ occurrenceId }) =>
      late(runs.find((one) => one.occurrenceId === occurrenceId) ?? null),
    'routines.cancel': ({ occurrenceId }) => {
      cancelled.push(occurrenceId)
      return { cancelled: true }
    },
  })
  const { page } = await openWorkspaceWindow(await makeHome(), { table })
  let revision = 0
  const progress = (occurrenceId: string, phase: 'generating' | 'completed') =>
    table.send('routines.progress', {
      occurrenceId,
      routineIds: ['task-capture'],
      phase,
      completed: 1,
      total: 3,
      currentStep: 'Check sources',
      message: 'Reading mail',
    })
  const endRuns = async () => {
    // Slow answers leave a gap in which a careless refresh would show: a list that jumps, or a
    // detail that goes blank.
    delay = 300
    // Each run becomes the newest, and the page is told in three ways: by the progress, by the
    // changed state and by a focus.
    for (const index of [-1, -2, -3]) {
      runs.unshift(run(index))
      progress(`run ${index}`, 'completed')
      table.send('routines.state.changed', { workspaceId: 'w', streamId, revision: revision++ })
      await page.evaluate(() => window.dispatchEvent(new Event('focus')))
      // Longer than the delay of 300, so an answer can arrive before the next run ends. The longer
      // wait after the loop lets everything settle before the delay is taken away.
      await page.waitForTimeout(500)
    }
    await page.waitForTimeout(1500)
    delay = 0
  }
  // Measured from the edge of the visible page, so scrolling counts as well as a change in the
  // list.
  const top = async (element: Locator) => Math.round((await element.boundingBox())!.y)

  await page.getByRole('link', { name: 'Work' }).click()
  await page.getByRole('tab', { name: 'History' }).click()
  const rows = page.locator('[data-runs] button')
  const older = page.getByRole('button', { name: 'Load 50 older runs' })
  await older.click()
  await expect.poll(() => rows.count()).toBe(100)
  await older.click()
  await expect.poll(() => rows.count()).toBe(130)
  await rows.nth(110).click()
  await page.getByText('Result 110.').first().waitFor()
  // Three runs are added on top, which makes row 110 row 113. The run being read has to stay where
  // it was on the screen, give or take a pixel of rounding.
  const place = await top(rows.nth(110))
  await page.mouse.move(900, 600)
  await endRuns()
  await expect.poll(() => rows.count()).toBe(133)
  expect(Math.abs((await top(rows.nth(113))) - place)).toBeLessThan(2)
  await page.getByText('Result 110.').first().waitFor()

  await page.getByRole('tab', { name: /Needs attention/ }).click()
  await page.getByRole('button', { name: decisions[1]!.title }).click()
  await page.getByRole('heading', { name: decisions[1]!.title }).waitFor()
  // A press in the first moment counts as one for what was there before.
  await page.evaluate(
    () =>
      new Promise((resolve) => {
        requestAnimationFrame(() => setTimeout(resolve, 600))
      }),
  )
  await page.getByRole('button', { name: 'Remind me later' }).click()
  await page.getByLabel('Remind me on').fill('2040-02-03')
  await endRuns()
  // A date that was typed but not yet sent has to outlast the three refreshes.
  expect(await page.getByLabel('Remind me on').inputValue()).toBe('2040-02-03')
  await page.getByRole('heading', { name: decisions[1]!.title }).waitFor()

  // The next recommendation's button then stands in the same place, where a second press comes at once.
  const rest = { name: decisions[0]!.title }
  // Both presses are made inside the page, so that no time is lost between test and browser. The
  // title is handed over because code in the page can't see the variables of the test.
  await page.evaluate(async (title) => {
    const press = () =>
      [...document.querySelectorAll('button')]
        .find(({ textContent }) => textContent === 'Apply change')!
        .click()
    // A busy machine may draw the next frame when the first moment is over.
    const isShown = new Promise<void>((resolve) => {
      // Set up before the first press, so that the change can't be missed. It reports as soon as
      // the title is in the document, even before it is painted, and the second press follows at
      // once.
      new MutationObserver((_, observer) => {
        if (document.querySelector('article h3')!.textContent !== title) return
        observer.disconnect()
        resolve()
      }).observe(document.body, { childList: true, subtree: true })
    })
    press()
    await isShown
    press()
  }, rest.name)
  // That something doesn't happen can't be awaited. After a second, the second recommendation has
  // to be there still, not applied by a press that was meant for the first.
  await page.waitForTimeout(1000)
  await page.getByRole('heading', rest).waitFor()

  // The overview doesn't list this run, but another one.
  progress('just begun', 'generating')
  await page.getByText('Reading mail').waitFor()
  await page.getByRole('button', { name: 'Cancel routine' }).click()
  await expect.poll(() => cancelled).toEqual(['just begun'])
})

test('a run that the application wants to show opens once, from wherever the user is', async () => {
  const table = new AnswerTable(dayAnswers())
  const { page } = await openWorkspaceWindow(await makeHome(), { table })
  // The second request comes while the first run is still open, and has to take its place.
  const [first, second] = [history[3]!, history[9]!]
  const isShown = (title: string) =>
    page.getByRole('article').getByRole('heading', { name: title }).waitFor()
  table.send('routines.open', { occurrenceId: first.occurrenceId })
  await isShown('Calendar Refresh')
  table.send('routines.open', { occurrenceId: second.occurrenceId })
  await isShown('Daily Briefing')
  expect(await findAccessProblems(page)).toEqual([])

  await page.getByRole('link', { name: 'Memory', exact: true }).click()
  await page.getByRole('link', { name: 'Work' }).click()
  await page.getByRole('searchbox', { name: 'Search routines' }).waitFor()
  // Looked up anew at each use, this stands for whichever tab is selected at the moment.
  const chosen = page.getByRole('tab', { selected: true })
  // Coming back to Work shows the routines and not the run again: the request was used up when it
  // was followed.
  await expect.poll(() => chosen.textContent()).toBe('Routines')

  // All by keyboard: to a view, into it, and a switch.
  await chosen.press('ArrowLeft')
  await expect.poll(() => chosen.textContent()).toBe('History')
  await chosen.press('Home')
  const routine = page.getByRole('switch', { name: 'Enable Email triage' })
  await routine.press('Space')
  await expect.poll(() => routine.isChecked()).toBe(false)
  await page.getByRole('button', { name: 'Configure Email triage' }).press('Enter')
  const dialog = page.getByRole('dialog', { name: 'Email triage' })
  await dialog.getByLabel('Minute').fill('75')
  // 75 becomes 59, the last minute of an hour, already in the field and before anything is saved.
  expect(await dialog.getByLabel('Minute').inputValue()).toBe('59')
  expect(await findAccessProblems(page)).toEqual([])
  await page.keyboard.press('Escape')
  await dialog.waitFor({ state: 'detached' })
})

test('a failure and a waiting run are forgotten as soon as they are over', async () => {
  const table = new AnswerTable(dayAnswers())
  const { answers } = table
  const { page } = await openWorkspaceWindow(await makeHome(), { table })
  // The working answer is kept, to be put back once the refusal has been seen.
  const { 'routines.queue': queue } = answers
  const refuse = () => {
    throw new ProductError('conflict', 'Not now.')
  }
  const refresh = page.getByRole('button', { name: 'Refresh', exact: true })

  await page.getByRole('link', { name: 'Work' }).click()
  await page.getByRole('tab', { name: 'Queue' }).click()
  // The queue has to be read once before it fails, or there would be no last known status to show.
  await page.getByRole('heading', { name: /^Queued/ }).waitFor()
  answers['routines.queue'] = refuse
  await refresh.click()
  const isOld = page.getByText('Queue could not be refreshed. Showing the last known status.')
  await isOld.waitFor()
  answers['routines.queue'] = queue
  // A focus is enough to ask again: the message has to go without a press on "Refresh".
  await page.evaluate(() => window.dispatchEvent(new Event('focus')))
  await isOld.waitFor({ state: 'detached' })

  answers['routines.decisions.apply'] = refuse
  await page.getByRole('tab', { name: /Needs attention/ }).click()
  await page.getByRole('button', { name: /^Apply all changes/ }).click()
  const hasChanged = page.getByText('The recommendations changed. Review their latest versions')
  await hasChanged.waitFor()
  await refresh.click()
  // Applying is still refused at this point, so it is the refresh that clears the message.
  await hasChanged.waitFor({ state: 'detached' })

  // No later event says that this run has ended. Its "Queued" can go away only through the reset
  // below, after which the routine can be run again.
  table.send('routines.progress', {
    occurrenceId: 'waiting',
    routineIds: ['memory-review-monthly'],
    phase: 'waiting-for-network',
    completed: 0,
    total: 0,
    currentStep: 'Routine',
    message: 'Waiting',
  })
  const row = page.getByRole('listitem').filter({ hasText: 'Monthly Memory Review' })
  await page.getByRole('tab', { name: 'Routines' }).click()
  await row.getByRole('button', { name: 'Queued' }).waitFor()
  await page.getByRole('tab', { name: 'History' }).click()
  await page.getByRole('button', { name: 'Clear history' }).click()
  await page.getByLabel('Also reset routine tracking').check()
  await page.getByRole('button', { name: 'Reset tracking' }).click()
  await page.getByText('Routine tracking reset.').waitFor()
  await page.getByRole('tab', { name: 'Routines' }).click()
  await row.getByRole('button', { name: 'Run now' }).waitFor()
})

test('all recommendations are applied and taken back, except where the user has edited since', async () => {
  const { page, invoke, path } = await openWorkspaceWindow(await makeHome())
  const names = ['Ferry', 'Harbor', 'Quay']
  const file = (name: string) => join(path, 'vault/Notes', `${name}.md`)
  // The comment in the front matter is there to be lost: a change that wrote the fields anew
  // without it would show when the undone file is compared to the letter.
  const note = (name: string) =>
    `---\nid: ${name.toLowerCase()}\nstatus: open # since May\n---\n\n# ${name}\n`
  for (const name of names) await writeFile(file(name), note(name))
  const isKnown = async () =>
    (await invoke('memory.list', {})).filter(({ title }) => names.includes(title)).length
  // The application has to have found the files before it can be asked for their revisions.
  await expect.poll(isKnown).toBe(3)
  const { workspaceId } = (await invoke('workspace.current', {})).manifest!
  // Builds on an example and points it at one note. The revision just read is both the evidence
  // and the expected state, so the proposal fits the file as it is now.
  const recommend = async (name: string): Promise<MaintenanceDecision> => {
    const documentId = name.toLowerCase()
    const { path, revision } = await invoke('memory.read', { documentId })
    return {
      ...decisions[0]!,
      decisionId: documentId,
      workspaceId,
      title: `Close ${name}`,
      findingFingerprint: revision,
      evidenceRevisions: [revision],
      evidenceSubjects: [{ documentId, path, revision }],
      proposedOperations: [
        {
          type: 'update-fields',
          documentId,
          expectedRevision: revision,
          fields: { status: 'done' },
        },
      ],
    }
  }
  const saved = await Promise.all(names.map(recommend))
  const folder = join(path, '.tav/maintenance')
  await mkdir(folder, { recursive: true })
  // Written before Work is opened for the first time, so that the view finds the three waiting.
  await writeFile(join(folder, 'decisions.json'), JSON.stringify(saved))

  await page.getByRole('link', { name: 'Work' }).click()
  await page.getByRole('tab', { name: 'Needs attention' }).click()
  await page.getByRole('button', { name: 'Apply all changes (3)' }).click()
  await page.getByText('Last action: 3 changes applied.').waitFor()
  await page.getByText('No decisions waiting.').waitFor()
  for (const name of names) expect(await readFile(file(name), 'utf8')).toContain('status: done')

  // The edit comes on top of the applied change, so undoing this note would cost the user's own
  // line.
  const edited = `${await readFile(file('Quay'), 'utf8')}\nWritten since.\n`
  await writeFile(file('Quay'), edited)
  // The batch is still there after a look at another view.
  await page.getByRole('tab', { name: 'Queue' }).click()
  await page.getByRole('tab', { name: 'Needs attention' }).click()
  await page.getByRole('button', { name: 'Undo applied changes' }).click()
  // Of the three applied, two are taken back and one is reported, and the one that was edited
  // doesn't hold up the others.
  await page.getByText('Last action: 2 changes undone. 1 item still needs review.').waitFor()
  await page.getByText('Review 1 item').click()
  await page.getByText('Edited since, and left as it is: ').waitFor()
  expect(await readFile(file('Ferry'), 'utf8')).toBe(note('Ferry'))
  expect(await readFile(file('Harbor'), 'utf8')).toBe(note('Harbor'))
  expect(await readFile(file('Quay'), 'utf8')).toBe(edited)
})

test('after a sign-in the work goes on, and what it has changed is undone one by one', async () => {
  const agents = await startAgents({ claude: { account: null } })
  // Answers the requests for judgments with a patch that sets the status to closed. The agent's
  // decision is thereby fixed, and the test can tell what the files must contain.
  agents.when(asksForJudgments, ({ prompt }) =>
    JSON.stringify(
      judgeFindings(prompt, (finding) => ({ operations: [patch(finding, { status: 'closed' })] })),
    ),
  )
  const home = await makeHome()
  const { page, invoke, path, quit } = await openWorkspaceWindow(home, { agents })
  const names = ['Ferry', 'Harbor', 'Quay']
  const file = (name: string) => join(path, 'vault/Notes', `${name}.md`)
  await writeFile(
    file('Hub'),
    `---\nid: hub\n---\n\n${names.map((name) => `[[${name}]]`).join(' ')}\n`,
  )
  // The front matter says active and the text says closed, which is the contradiction that the
  // routine is to settle.
  const endedNote = (name: string) =>
    `---\nstatus: active\n---\n\n# ${name}\n\n## Status\n\nThis project is closed.\n\nSee [[Hub]].\n`
  for (const name of names) await writeFile(file(name), endedNote(name))
  // The notes have to be known before the routine is started, or it would have nothing to judge.
  await expect.poll(async () => (await invoke('memory.list', {})).length).toBeGreaterThan(8)

  await page.getByRole('link', { name: 'Work' }).click()
  const tidy = page.getByRole('listitem').filter({ hasText: 'Daily Memory Tidy' })
  await tidy.getByRole('button', { name: 'Run now' }).click()
  // The routine's own button leads there too, but only until the next run is queued.
  await page.getByRole('tab', { name: 'Needs attention' }).click()
  await page.getByText('Daily Memory Tidy needs Claude sign-in').waitFor()
  await page.getByRole('button', { name: 'Connect Claude' }).click()
  agents.signIn('claude')
  await page.getByText('Scheduling active').waitFor()
  // Once the account is there, the notice has to go by itself, with no second press.
  await page.getByText('Daily Memory Tidy needs Claude sign-in').waitFor({ state: 'detached' })

  // It would wait until nobody is at the computer.
  await page.getByRole('tab', { name: 'Queue' }).click()
  await page.getByText('Waiting until your computer is idle').waitFor()
  // The run that waits for an idle computer is taken out of the queue, so that the one started by
  // hand below is the one that completes.
  await page.getByRole('button', { name: 'Cancel Daily Memory Tidy' }).click()
  await page.getByText('No longer in the queue').waitFor()
  await page.getByRole('tab', { name: 'Routines' }).click()
  await tidy.getByRole('button', { name: 'Run now' }).click()
  await tidy.getByText('Completed').waitFor()
  for (const name of names) expect(await readFile(file(name), 'utf8')).toContain('status: closed')

  // Takes the page as a parameter, because it serves the first window and also the one opened
  // after the restart.
  const openChanges = async (page: Page) => {
    await page.getByRole('button', { name: 'View Daily Memory Tidy run details' }).click()
    await page.getByText('Saved changes and earlier batches').click()
    await page.getByText('Changes', { exact: true }).click()
  }
  await openChanges(page)
  // One note is taken back on its own; the changes to the other two stay, to be undone after the
  // restart.
  await page.getByRole('button', { name: 'Undo Updated Notes/Harbor.md' }).click()
  await expect.poll(() => readFile(file('Harbor'), 'utf8')).toContain('status: active')
  // The first window is closed before another opens on the same home. What can still be undone
  // then has to come from what was saved there.
  await quit()

  const again = await openWindow(home, { agents })
  await again.page.getByRole('link', { name: 'Work' }).click()
  await openChanges(again.page)
  const undoQuay = again.page.getByRole('button', { name: 'Undo Updated Notes/Quay.md' })
  // The button is there before the file is edited, so the change has to be noticed at the press
  // and not when the list is drawn.
  await undoQuay.waitFor()
  const edited = `${await readFile(file('Quay'), 'utf8')}\nWritten since.\n`
  await writeFile(file('Quay'), edited)
  await undoQuay.click()
  await again.page
    .getByRole('alert')
    .filter({ hasText: /changed/ })
    .waitFor()
  expect(await readFile(file('Quay'), 'utf8')).toBe(edited)
  await again.page.getByRole('button', { name: 'Undo Updated Notes/Ferry.md' }).click()
  // The refusal for one note doesn't stand in the way of another, which gets its first text back
  // unchanged.
  await expect.poll(() => readFile(file('Ferry'), 'utf8')).toBe(endedNote('Ferry'))
})
