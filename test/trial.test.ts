/*
 * Opens the trial with invented agents and an invented memory, asks about both in the chat, and
 * waits until the two meetings of today have their preparation. Agents and memory have to be in
 * place before the window opens on the same home.
 */
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { prepareDemonstration } from './agents/demonstration/prepareDemonstration.ts'
import { prepareMemory } from './agents/demonstration/prepareMemory.ts'
import { makeHome } from './support/makeHome.ts'
import { openWindow } from './support/openWindow.ts'

test('who tries Tavrin out talks about the invented days at once, and finds the meetings prepared', async () => {
  const home = await makeHome()
  const agents = await prepareDemonstration(join(home, 'agents'))
  await prepareMemory(join(home, 'Birkholm'), join(home, 'data'))
  const { page, invoke } = await openWindow(home, { agents, isTrial: true })
  // Waits for the first match, as the answer may stand on the page more than once.
  const ask = async (question: string, answer: string) => {
    await page.getByPlaceholder('Ask Tavrin anything').fill(question)
    await page.keyboard.press('Enter')
    await page.getByText(answer).first().waitFor()
  }
  await page.getByRole('button', { name: 'Ask Tavrin' }).click()
  await ask('What is in my calendar today?', 'Call with Clara Lindqvist about the loan')
  await ask('What do you know about Odense?', 'Odense hall (project)')

  // The Swedish format writes a date as 2030-05-07, in local time, where toISOString could give
  // the day before or after.
  const localDate = new Date().toLocaleDateString('sv')
  // Gives undefined as long as there is no briefing, so the poll simply goes on.
  const prepared = async () => {
    const { snapshot } = await invoke('briefing.get', { localDate })
    return snapshot?.meetings.map(({ preparation }) => preparation?.status)
  }
  await expect.poll(prepared).toEqual(['ready', 'ready'])
})
