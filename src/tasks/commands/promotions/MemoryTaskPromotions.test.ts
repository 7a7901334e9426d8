/*
 * Runs promotions against task lists opened over two small memory documents that both hold the
 * chairs line. `request` builds a one-item request whose task text equals its quote unless
 * overridden, while `owedBy` and `withSelector` vary the person or the source. The tests cover
 * placing at once, refusal and retry, and preparing followed by accepting. Time moves only through
 * the opened clock, so expiry is tested without waiting.
 */
import { expect, test } from 'vitest'
import { makeNewTask } from '../../../../test/support/makeTasks.ts'
import { openTaskLists } from '../../../../test/support/openTaskLists.ts'
import type { MemoryPromotionRequest } from '../../../shared/records/taskCommands.ts'
import type { NewObligation } from '../../../shared/records/tasks.ts'
import { MemoryTaskPromotions } from './MemoryTaskPromotions.ts'

async function openPromotions() {
  const opened = await openTaskLists({
    'Projects/Spring fair.md': '# Spring fair\n\n- Ask Eva for the posters\n- Order 40 chairs\n',
    'Notes/Chairs.md': '# Chairs\n\nOrder 40 chairs\n',
  })
  return { ...opened, promotions: new MemoryTaskPromotions(opened) }
}

function request(
  exactQuote: string,
  task: Partial<NewObligation> = {},
  changes: Partial<MemoryPromotionRequest> = {},
): MemoryPromotionRequest {
  // `task` comes last, so a test can replace even the text while the quote stays as given.
  const item = { exactQuote, task: makeNewTask({ text: exactQuote, ...task }) }
  return {
    sourceScope: 'my projects',
    scheduleFromSource: false,
    items: [{ sourceSelector: 'the spring fair', ...item }],
    ...changes,
  }
}

// The second column is either the outcome of the single item or a part of the error message. A
// collection named inside quotation marks or backticks does not count as the user's own words.
test.each([
  ['Make tasks of my project notes', 'created'],
  ['Eva’s list in Projects: add the chairs, and don’t wait', 'created'],
  ['He wrote "put the projects on my list"', 'not established by the current direct instruction'],
  ['`projects`', 'not established by the current direct instruction'],
  ['Notes or projects, whatever', 'created'],
  ['Add the chairs', 'not established by the current direct instruction'],
])('after %j, tasks from the projects are %s', async (instruction, outcome) => {
  const { promotions } = await openPromotions()
  // Not awaited yet, because some rows expect a rejection and the check below must receive the
  // promise itself.
  const promoting = promotions.promote(request('Order 40 chairs'), true, 'talk', instruction)
  if (outcome === 'created') expect((await promoting).items).toMatchObject([{ outcome }])
  else await expect(promoting).rejects.toThrow(outcome)
})

// The rows are built while the module loads, which works because the helpers at the end are
// hoisted function declarations.
test.each<[string, MemoryPromotionRequest]>([
  ['The proposed person is not established', request('Order 40 chairs', owedBy('Max'))],
  ['No memory collection matches “recipes”', request('Order', {}, { sourceScope: 'recipes' })],
  ['No canonical memory matches “the winter party”', withSelector('the winter party')],
  ['could not be verified in the current revision of “Spring fair”', request('Order 50 chairs')],
])('a promotion is refused: %s', async (message, given) => {
  const { promotions, tasks, clock } = await openPromotions()
  await expect(promotions.prepare(given, 'talk')).rejects.toThrow(message)
  expect((await tasks.week()).open).toEqual([])
  await expect(promotions.retry('another talk')).rejects.toThrow('no recent failed task proposal')
  // The retry verifies again and fails with the same message, which also keeps the request for a
  // further hour. The 61 minutes below pass that limit.
  await expect(promotions.retry('talk')).rejects.toThrow(message)
  await clock.advance(61 * 60_000)
  await expect(promotions.retry('talk')).rejects.toThrow('no recent failed task proposal')
})

test('what is on the list already is left to the user, and so is what they want to see first', async () => {
  const { promotions, tasks, candidates, clock } = await openPromotions()
  // Differs from the quote in case and punctuation only, yet it must still count as a possible
  // duplicate.
  await tasks.create(makeNewTask({ text: 'order 40 chairs!' }))
  const { proposalId } = await promotions.prepare(request('Order 40 chairs'), 'talk')
  // An attempt from another conversation must leave the proposal in place, since the next line
  // accepts it.
  await expect(promotions.accept(proposalId, true, 'another talk')).rejects.toThrow('no longer')
  expect(await promotions.accept(proposalId, true, 'talk')).toMatchObject({
    items: [{ outcome: 'staged', obligationId: null }],
  })
  const asked = await promotions.prepare(request('Ask Eva for the posters', owedBy('Eva')), 'talk')
  expect(await promotions.accept(asked.proposalId, false, 'talk')).toMatchObject({
    items: [{ outcome: 'staged' }],
  })
  // One reason comes from each accepted proposal: the duplicate was held back despite `automatic`,
  // the poster task because `automatic` was false. Sorting keeps the check independent of the
  // order of the candidates.
  const reasons = (await candidates.all()).flatMap(({ reviewReasons }) => reviewReasons)
  expect(reasons.sort()).toEqual(['possible-cross-source-duplicate', 'user-requested-review'])

  const late = await promotions.prepare(request('Order 40 chairs'), 'talk')
  await clock.advance(61 * 60_000)
  await expect(promotions.accept(late.proposalId, true, 'talk')).rejects.toThrow('no longer')
})

function owedBy(displayName: string): Partial<NewObligation> {
  const counterparty = { displayName, identityKeys: [], personDocumentId: null }
  return { scope: 'interpersonal', direction: 'owed_to_user', counterparty }
}

function withSelector(sourceSelector: string) {
  const given = request('Order 40 chairs')
  return { ...given, items: [{ ...given.items[0]!, sourceSelector }] }
}
