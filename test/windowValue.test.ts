/*
 * Follows the time returned from its panel on the dashboard into the details and back, and lets
 * the query fail in between, to see what each place then shows.
 */
import { expect, test } from 'vitest'
import { ProductError } from '../src/shared/errors/ProductError.ts'
import { AnswerTable } from './support/AnswerTable.ts'
import { dayAnswers } from './support/day/dayAnswers.ts'
import { findAccessProblems } from './support/findAccessProblems.ts'
import { makeHome } from './support/makeHome.ts'
import { openWorkspaceWindow } from './support/openWindow.ts'

test('the time returned follows the work, and what is known stays when it can’t be read', async () => {
  const table = new AnswerTable(dayAnswers())
  const { page } = await openWorkspaceWindow(await makeHome(), { table })
  const { answers } = table
  const panel = page.getByRole('region', { name: 'Time returned', exact: true })
  await panel.getByText('27h 8m').waitFor()

  await panel.getByRole('button', { name: 'Open Time returned details' }).press('Enter')
  // 57 recalls of 4 minutes make 228 minutes, or 3h 48m.
  await page.getByRole('row', { name: 'Memory recall 57 4m each 3h 48m' }).waitFor()
  expect(await findAccessProblems(page)).toEqual([])

  // From here on every query fails. The details have nothing to show for the next period, while
  // the panel falls back on its earlier estimate.
  answers['value-metrics.query'] = () => {
    throw new ProductError('internal', 'The database is locked.')
  }
  await page.getByRole('tab', { name: 'This week' }).press('ArrowRight')
  await page.getByRole('heading', { name: 'Time returned is unavailable' }).waitFor()
  await page.getByText('The workspace metric store could not be read.').waitFor()
  // The chosen period stays selected although it couldn't be read.
  expect(await page.getByRole('tab', { selected: true }).textContent()).toBe('Last 30 days')
  await page.getByRole('button', { name: 'Today' }).click()
  await panel.getByText('Showing saved estimate').waitFor()
  await panel.getByText('27h 8m').waitFor()
})
