/*
 * Checks the two LinkedIn reviews, first switched on in the settings against prepared browser
 * pages, then with answers from a table. The two table tests are about the same rule: a save names
 * the revision it was based on, and is refused with a conflict when that revision is out of date.
 * The window must then keep what the user entered, pick up the new revision and succeed at the
 * next try. Each test makes the conflict itself, by moving the revision on after the window has
 * read it.
 */
import { expect, test } from 'vitest'
import { ProductError } from '../src/shared/errors/ProductError.ts'
import type { ContentPulseView } from '../src/shared/records/contentPulse.ts'
import { addDashboardPanel, defaultDashboard } from '../src/shared/records/dashboardLayout.ts'
import type { LinkedInEditRequest } from '../src/shared/records/linkedIn.ts'
import { startAgents } from './agents/startAgents.ts'
import { linkedInAccount, linkedInPages } from './agents/story/linkedIn.ts'
import { AnswerTable } from './support/AnswerTable.ts'
import { dayAnswers } from './support/day/dayAnswers.ts'
import { findAccessProblems } from './support/findAccessProblems.ts'
import { makeHome } from './support/makeHome.ts'
import { openWorkspaceWindow } from './support/openWindow.ts'

test('the settings switch both reviews on, and their panels come with them', async () => {
  const agents = await startAgents({ browser: { pages: linkedInPages() } })
  const { page } = await openWorkspaceWindow(await makeHome(), { agents })
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  // Checking leaves a switch alone that is already on, where a click would turn it off.
  const enable = (name: string) => page.getByRole('switch', { name, exact: true }).check()
  await page.getByRole('navigation').getByRole('link', { name: 'Settings' }).click()
  await page.getByText('Tools & connectors').click()
  await page.getByText('LinkedIn Messages', { exact: true }).click()
  await button('Browser settings').click()
  // Space goes to whatever has the focus, so this step relies on the focus having moved to the
  // right control when the browser settings opened.
  await page.keyboard.press('Space')
  await enable('Enable review')
  await button('Use this account').click()
  await page.getByText(`Reviewing ${linkedInAccount.name}.`).waitFor()
  await page.getByText('LinkedIn Diriruz Odero', { exact: true }).click()
  await enable('Enable Diriruz Odero')
  expect(await findAccessProblems(page)).toEqual([])

  await page.getByRole('link', { name: 'Today' }).click()
  // Nothing was added to the dashboard by hand: the panel must be there because its review was
  // switched on.
  await page.getByText('Needs a reply').waitFor()
  await page.getByText('5 posts with impressions').waitFor()
  expect(await findAccessProblems(page)).toEqual([])
  await page.getByRole('button', { name: /: Why we still finish by hand, / }).press('Enter')
  await page.getByText('One observation recorded.').waitFor()
  // The reviews have read and suggested, but nothing was sent.
  expect(agents.world.read('outbox')).toEqual([])
})

test('no word of a reply is lost when the conversation goes on meanwhile', async () => {
  const answers = dayAnswers()
  // Taken before the table below replaces it, so that the replacement can still hand requests on
  // to it. The return type never fits wherever an answer is expected.
  const edit = answers['linkedin.edit'] as (request: LinkedInEditRequest) => never
  const asked: LinkedInEditRequest[] = []
  const table = new AnswerTable({
    ...answers,
    'dashboard.get': addDashboardPanel(defaultDashboard(), 'linkedin-messages'),
    'linkedin.edit'(request) {
      // Noted before anything can throw, so the refused request is counted as well.
      asked.push(request)
      if (asked.length > 1) return edit(request)
      // The routine has brought another suggestion.
      edit({ ...request, action: 'regenerate' })
      // The regeneration above has already moved the conversation from revision 0 to 1, so the
      // window's request is out of date in earnest. Its second one goes through to the ordinary
      // answer.
      throw new ProductError('conflict', 'This conversation changed.')
    },
  })
  const { page } = await openWorkspaceWindow(await makeHome(), { table })
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  await page.getByRole('button', { name: /^Ida Maas/ }).press('Enter')
  const reply = page.getByLabel('Suggested reply')
  await reply.fill('Thursday, then.')
  await button('Save draft').press('Enter')
  await page.getByText('This conversation changed.').waitFor()
  expect(await findAccessProblems(page)).toEqual([])
  // The refused text is still unsaved, so Escape asks first, and Cancel leads back to the reply
  // with its words in place.
  await page.keyboard.press('Escape')
  await page.getByText('Discard your unsaved draft changes?').waitFor()
  await button('Cancel').press('Enter')
  await button('Save draft').press('Enter')
  // The second save has to name revision 1. Sending 0 again would mean the window hadn't taken
  // over the change.
  await expect.poll(() => asked.map(({ expectedRevision }) => expectedRevision)).toEqual([0, 1])
  await expect.poll(() => button('Done').isEnabled()).toBe(true)
  // The suggestion that came meanwhile must not have replaced the user's words.
  expect(await reply.inputValue()).toBe('Thursday, then.')
  // Now that all is saved, Escape closes the reply without a question.
  await page.keyboard.press('Escape')
  await reply.waitFor({ state: 'detached' })
})

test('settings that were refused because a review went on are saved at the next try', async () => {
  const answers = dayAnswers()
  const view = answers['linkedin.content.get'] as ContentPulseView
  // Both answers below read this variable at every call, so raising it later is enough to make the
  // window's copy out of date.
  let revision = 7
  let trackingDays = 0
  const table = new AnswerTable({
    ...answers,
    'linkedin.content.get': () => ({ ...view, revision }),
    'linkedin.content.configure'({ expectedRevision, settings }) {
      if (expectedRevision !== revision) {
        throw new ProductError('conflict', 'Diriruz Odero changed. Reload settings and try again.')
      }
      // Reached only after the revision was accepted, so a value of 90 proves that the second save
      // went through.
      trackingDays = settings.trackingDays ?? 0
      return { ...view, revision }
    },
  })
  const { page } = await openWorkspaceWindow(await makeHome(), { table })
  await page.getByRole('navigation').getByRole('link', { name: 'Settings' }).click()
  await page.getByText('Tools & connectors').click()
  await page.getByText('LinkedIn Diriruz Odero', { exact: true }).click()
  await page.getByLabel('Track posts published in the last').press('Enter')
  await page.getByRole('option', { name: '90 days' }).click()
  // The form was filled at revision 7 and the table now stands at 8. The first save is refused,
  // and the second can succeed only if the window has fetched 8 and kept the 90 days.
  revision++
  const save = page.getByRole('button', { name: 'Save Diriruz Odero settings' })
  await save.press('Enter')
  await page.getByText('Reload settings and try again.').waitFor()
  await expect.poll(() => save.isEnabled()).toBe(true)
  await save.press('Enter')
  await expect.poll(() => trackingDays).toBe(90)
})
