/*
 * Puts the mail panel and its review sheet under trouble: saves that fail, changes from elsewhere,
 * and lists that move while the user works. Both tests open the window through one helper and
 * replace single answers in its table, wrapping the original or computing a new one from records
 * the test holds. A change made in those records stays unseen until a change event is sent or the
 * window asks again. The first test follows the text of one reply, the second the dismissal of
 * many mails.
 */
import { setTimeout as wait } from 'node:timers/promises'
import type { Locator, Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { ProductError } from '../src/shared/errors/ProductError.ts'
import type { EmailTriageRecord, EmailTriageView } from '../src/shared/records/emailTriage.ts'
import { AnswerTable } from './support/AnswerTable.ts'
import { dayAnswers } from './support/day/dayAnswers.ts'
import { findAccessProblems } from './support/findAccessProblems.ts'
import { makeHome } from './support/makeHome.ts'
import { openWorkspaceWindow } from './support/openWindow.ts'

/**
 * Changes to the table are made before the window opens, so even its first requests meet them. It
 * returns once the panel shows its mails, and callers can click right away.
 */
async function openMail(change: (table: AnswerTable) => void = () => {}) {
  const table = new AnswerTable(dayAnswers())
  change(table)
  const window = await openWorkspaceWindow(await makeHome(), { table })
  const panel = window.page.getByRole('region', { name: 'Email', exact: true })
  const sheet = window.page.getByRole('dialog', { name: 'Email review' })
  const button = (name: string | RegExp) => sheet.getByRole('button', { name, exact: true })
  await panel.getByText('Needs attention').waitFor()
  return { ...window, table, panel, sheet, button }
}

type Draft = { threadId: string; body: string; expectedRevision: string | null }

test('no word of a reply is lost while it is refused, and the user always gets out', async () => {
  let isFull = false
  const saved: string[] = []
  const { page, table, panel, sheet, button } = await openMail(({ answers }) => {
    const edit = answers['email.draft.edit'] as (draft: Draft) => object
    answers['email.draft.edit'] = (draft) => {
      // Read at each save, so the test can fill and empty the disk while the window stays open.
      if (isFull) throw new ProductError('internal', 'The disk is full.')
      const answer = edit(draft)
      // Only a save that got past the original answer is noted. One refused for a full disk or an
      // old revision leaves no trace here.
      saved.push(draft.body)
      return answer as never
    }
  })
  const { answers } = table
  await panel.getByRole('button', { name: /^Ben Ortiz/ }).click()
  const box = sheet.getByRole('textbox', { name: 'Reply text' })
  await button('Prepare reply').click()
  // The draft read below exists only after this first save.
  await sheet.getByText('Saved locally').waitFor()

  // Another window has saved meanwhile: the words that are typed here go over it.
  const triage = answers['email.triage.get'] as () => EmailTriageView
  const { thread, draft } = triage().drafts[0]!
  const elsewhere = { threadId: thread.threadId, mode: 'reply', body: 'Elsewhere' }
  const edit = answers['email.draft.edit'] as (draft: object) => object
  // The current revision is given, so this save is accepted and the one the window knows becomes
  // old. It runs through the wrapper too: 'Elsewhere' is noted in saved, which is why the last
  // entry is looked at afterwards.
  edit({ ...elsewhere, expectedRevision: draft!.revision })
  table.send('email.triage.changed', {})
  await box.fill('Two floors.')
  await expect.poll(() => saved.at(-1)).toBe('Two floors.')

  // The disk is full: everything stays, can be copied, and is given up only by the user.
  isFull = true
  await box.fill('Two floors, and a roof.')
  await sheet.getByRole('alert').getByText('The disk is full.').waitFor()
  await sheet.getByRole('tab', { name: 'Drafts' }).click()
  // The change of tab was refused, because it would have left the unsaved words behind.
  expect(await sheet.getByRole('tab', { selected: true }).textContent()).toBe('Attention')
  await button('Copy').click()
  await sheet.getByText(/Copied|copied/).waitFor()
  await page.keyboard.press('Escape')
  // A locator is looked up anew at each use, so this one serves for the second question as well.
  const question = page.getByRole('dialog', { name: 'Discard your unsaved draft changes?' })
  expect(await findAccessProblems(page)).toEqual([])
  await question.getByRole('button', { name: 'Cancel' }).click()
  expect(await box.inputValue()).toBe('Two floors, and a roof.')

  isFull = false
  await button('Retry local save').click()
  await expect.poll(() => saved.at(-1)).toBe('Two floors, and a roof.')
  // Full again, so that the new text can't be saved and Escape has something to ask about.
  isFull = true
  await box.fill('Nothing.')
  await page.keyboard.press('Escape')
  await question.getByRole('button', { name: 'Discard changes' }).click()
  await sheet.waitFor({ state: 'detached' })
  await wait(600)
  expect(saved.at(-1)).toBe('Two floors, and a roof.')
})

test('mails are settled as fast as one can click, while some fail and others come', async () => {
  const { page, table, panel, sheet, button } = await openMail()
  const { answers } = table
  const triage = answers['email.triage.get'] as () => EmailTriageView
  const [model] = triage().items
  // Each record is a deep copy, so dismissing one doesn't touch the others. The errands get ranks
  // from 10 to 17, and the newcomers further down get 0 to 2, ahead of them all.
  const make = (name: string, rank: number): EmailTriageRecord => {
    const record = structuredClone(model!)
    Object.assign(record.thread, { threadId: name, subject: name })
    return { ...record, classification: { ...record.classification!, rank } }
  }
  const records = Array.from({ length: 8 }, (_, index) => make(`Errand ${index + 1}`, index + 10))
  // Both lists are computed from the records at every request: setting dismissedThrough moves a
  // mail from one to the other.
  answers['email.triage.get'] = () => ({
    ...triage(),
    items: records.filter(({ dismissedThrough }) => dismissedThrough === null),
    dismissed: records.filter(({ dismissedThrough }) => dismissedThrough !== null),
    taskLinks: {},
  })
  answers['email.thread.get'] = ({ threadId }) => ({
    account: triage().accounts.map(({ status: _, ...account }) => account)[0]!,
    record: records.find(({ thread }) => thread.threadId === threadId)!,
  })
  const asked: string[] = []
  answers['email.thread.dismiss'] = async ({ threadId, dismissed }) => {
    // Noted before the wait, so the order is that of the clicks, and the failing request is
    // included. The record itself changes only 150 ms later.
    asked.push(threadId)
    await wait(150)
    if (threadId === 'Errand 3') throw new ProductError('internal', 'The disk is full.')
    const record = records.find(({ thread }) => thread.threadId === threadId)!
    record.dismissedThrough = dismissed ? 'all' : null
    return { saved: true }
  }
  table.send('email.triage.changed', {})
  // The text is matched in part. With eight errands, 'Errand 1' can't also mean an 'Errand 10'.
  const row = (name: string) => panel.getByRole('listitem').filter({ hasText: name })
  await row('Errand 5').waitFor()

  // The places are measured once, before anything moves. The clicks then go to bare coordinates,
  // as those of a user whose hand is already on its way.
  const places = await Promise.all(
    [1, 2, 3].map((index) => centreOf(row(`Errand ${index}`).getByRole('button').last())),
  )
  for (const [index, { x, y }] of places.entries()) {
    // A newcomer arrives just before each click. If it pushed the rows down at once, the click
    // would hit another mail, and the order checked below would be wrong.
    records.unshift(make(`New ${index}`, index))
    table.send('email.triage.changed', {})
    await page.mouse.click(x, y)
    await wait(200)
  }
  await expect.poll(() => asked).toEqual(['Errand 1', 'Errand 2', 'Errand 3'])
  await panel.getByText('The disk is full.').waitFor()
  // With the pointer gone from the list, the rows needn't keep their places any longer, and the
  // newcomers may appear.
  await page.mouse.move(0, 0)
  await row('New 0').waitFor()
  expect(await row('Errand 1').count()).toBe(0)
  // Its dismissal failed, so this mail must still be there, unlike the first.
  await row('Errand 3').waitFor()

  // In the review, by keyboard only: each dismissal leads on to the next mail.
  await panel.getByRole('button', { name: 'View all' }).press('Enter')
  await sheet.getByRole('button', { name: /Errand 7/ }).press('Enter')
  await sheet.getByRole('heading', { name: 'Errand 7' }).waitFor()
  await button('Dismiss').press('Enter')
  await sheet.getByRole('heading', { name: 'Errand 8' }).waitFor()
  await expect.poll(() => focused(page)).toContain('Errand 8')
  // End goes to the last tab, where the dismissed mail is now listed and can be restored.
  await sheet.getByRole('tab', { name: 'Attention' }).press('End')
  await sheet.getByRole('button', { name: /Errand 7/ }).press('Enter')
  await button('Restore').press('Enter')
  await button('Dismiss').waitFor()
  expect(records.find(({ thread }) => thread.threadId === 'Errand 7')!.dismissedThrough).toBe(null)
})

/**
 * A box at x 100 that is 40 wide gives 120. An element that isn't visible has no box, and the call
 * fails.
 */
const centreOf = async (element: Locator) => {
  const { x, y, width, height } = (await element.boundingBox())!
  return { x: x + width / 2, y: y + height / 2 }
}
const focused = (page: Page) => page.evaluate(() => document.activeElement!.textContent)
