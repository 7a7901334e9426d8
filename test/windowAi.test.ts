import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { AiProfiles } from '../src/shared/records/aiProfiles.ts'
import { defaultRunProfile } from '../src/shared/records/runProfiles.ts'
import { startAgents } from './agents/startAgents.ts'
import { AnswerTable } from './support/AnswerTable.ts'
import { findProcesses } from './support/findProcesses.ts'
import { makeHome } from './support/makeHome.ts'
import { openWindow, openWorkspaceWindow } from './support/openWindow.ts'
import { pressInDialog } from './support/pressInDialog.ts'
import { startKeyStore } from './support/startKeyStore.ts'
import { startSessionBus } from './support/startSessionBus.ts'

test.each([
  {
    agent: 'claude',
    provider: 'Claude',
    program: 'Claude Code',
    connect: 'Connect Claude',
    model: 'Haiku',
    usage: 'AI usage 5h 23% Week 41%',
  },
  {
    agent: 'codex',
    provider: 'ChatGPT',
    program: 'Codex',
    connect: 'Sign in with ChatGPT',
    model: 'GPT-5.4 Mini',
    usage: 'AI usage 5-hour limit 12%',
  },
] as const)(
  'a new user finds, connects and leaves $provider',
  async ({ agent, provider, program, connect, model, usage }) => {
    const agents = await startAgents({ [agent]: { account: null } })
    const { claude, codex, environment } = agents
    const home = await makeHome()
    // The last entry replaces the path of the agent under test with one where no file exists. The
    // other agent keeps its own path.
    const options = { agents: { claude, codex, environment, [agent]: join(home, 'nothing') } }
    const { page, quit } = await openWorkspaceWindow(home, options)
    const button = (name: string) => page.getByRole('button', { name, exact: true })
    const dialog = page.getByRole('dialog')
    const startSignIn = dialog.getByRole('button', { name: connect })

    await page.getByRole('navigation').getByRole('link', { name: 'Settings' }).click()
    await page.locator('summary', { hasText: 'Claude · Automatic' }).click()
    // Claude is the default at the start and can be connected right away. ChatGPT has to be chosen
    // first, and choosing it opens the dialog.
    if (agent === 'claude') await button('Connect Claude').click()
    else {
      await page.getByRole('combobox', { name: 'Default AI provider' }).click()
      await page.getByRole('option', { name: provider }).click()
    }
    await dialog.getByText(`${program} is not installed`).waitFor()
    await mkdir(join(home, 'Documents'), { recursive: true })
    const chosen = join(home, 'Documents/agent')
    await writeFile(chosen, `#!/bin/sh\nexec '${agents[agent]}' "$@"\n`, { mode: 0o755 })
    await dialog.getByRole('button', { name: 'Choose executable' }).click()
    await pressInDialog(page, 'option', 'agent')
    await pressInDialog(page, 'button', 'Open')

    await startSignIn.click()
    await button('Copy link').click()
    await button('Link copied').waitFor()
    // Cancelling must leave the dialog ready for another attempt, which is then the one that is
    // completed.
    await button('Cancel sign-in').click()
    await startSignIn.click()
    await button('Open sign-in page').waitFor()
    // Stands for the user finishing in the browser. The dialog has to notice this and close by
    // itself.
    agents.signIn(agent)
    await dialog.waitFor({ state: 'hidden' })
    await page.getByText('Connected', { exact: true }).waitFor()
    await page.getByRole('combobox', { name: 'Model' }).click()
    await page.getByRole('option', { name: model }).click()
    await button('Save AI settings').click()
    await page.getByText('AI settings saved.').waitFor()
    await page.getByRole('button', { name: 'Ask Tavrin' }).click()
    await page.getByRole('button', { name: usage }).click()
    await dialog.getByText('Current limits').waitFor()
    await page.keyboard.press('Escape')

    await page.getByRole('navigation').getByRole('link', { name: 'Settings' }).click()
    await page.locator('summary', { hasText: `${provider} · ` }).click()
    await button('Sign out').click()
    // Starts a sign-in and leaves it open, so the application quits while the agent is still
    // waiting for the user. No process from the agents' folder may outlive it.
    await button(`Connect ${provider}`).click()
    await button('Open sign-in page').waitFor()
    await quit()
    await expect.poll(() => findProcesses(agents.folder)).toEqual([])

    // Opens the same home again, now with both agents in their usual place, and connects from the
    // chat instead of the settings. The sign-in that was cut off must not stand in the way.
    const { page: next } = await openWindow(home, { agents })
    await next.getByRole('button', { name: 'Ask Tavrin' }).click()
    await next.getByRole('button', { name: `Connect ${provider}` }).click()
    await next.getByRole('button', { name: 'Open sign-in page' }).waitFor()
    agents.signIn(agent)
    await next.getByRole('button', { name: `Connect ${provider}` }).waitFor({ state: 'hidden' })
  },
)

test('all work moves to another AI, and a model that is gone is replaced', async () => {
  const agents = await startAgents()
  const bus = await startSessionBus()
  await startKeyStore(bus)
  const { page } = await openWorkspaceWindow(await makeHome(), { agents, bus })
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  const say = async (text: string) => {
    await page.getByRole('textbox', { name: 'Message' }).fill(text)
    await page.keyboard.press('Enter')
  }
  await page.getByRole('button', { name: 'Ask Tavrin' }).click()
  await say('Good morning')
  // Counting starts at zero, so this is the second time the text stands in the log. The user's own
  // message would already be the first, and waiting for that would not show that a reply came.
  await page.getByRole('log').getByText('Good morning').nth(1).waitFor()

  await page.getByRole('button', { name: 'Claude · Automatic' }).click()
  await page.getByRole('combobox', { name: 'AI provider' }).click()
  await page.getByRole('option', { name: 'ChatGPT' }).click()
  await page.getByRole('dialog', { name: 'Use ChatGPT for all work?' }).waitFor()
  // Changes this conversation and leaves the default as it was, which is why the settings below
  // still say Claude.
  await button('Only change this').click()
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: 'ChatGPT · Automatic' }).waitFor()

  await page.getByRole('navigation').getByRole('link', { name: 'Settings' }).click()
  await page.locator('summary', { hasText: 'Claude · Automatic' }).click()
  await page.getByRole('combobox', { name: 'Default AI provider' }).click()
  await page.getByRole('option', { name: 'ChatGPT' }).click()
  await page.getByRole('combobox', { name: 'Model' }).click()
  await page.getByRole('option', { name: 'GPT-5.4 Mini' }).click()
  await button('Save AI settings').click()
  await page.getByText('ChatGPT · GPT-5.4 Mini · Automatic thinking effort').waitFor()
  // Saving alone changes the default. This second step carries it over to the work that has a
  // choice of its own.
  await button('Save and apply to all').click()
  await page.locator('summary', { hasText: 'ChatGPT · gpt-5.4-mini' }).waitFor()

  // Takes the chosen model away behind the application's back, after it was saved as the default.
  agents.world.change('codex', (world) => {
    world.models = world.models.filter(({ id }) => id !== 'gpt-5.4-mini')
  })
  await page.getByRole('button', { name: /^Read / }).click()
  await say('And now?')
  // The message is answered all the same, and the details of the work tell that the chosen model
  // is gone.
  await page.getByRole('log').getByText('And now?').nth(1).waitFor()
  await page.getByText('View work').last().click()
  await page.getByText('gpt-5.4-mini is no longer available.').waitFor()

  // Another account gets no work until the user agrees, which takes no second sign-in.
  agents.signIn('codex', 'somebody.else@birkholm.example')
  // Coming back to the window is what makes the application notice the other account, so the event
  // is sent by hand.
  await page.evaluate(() => dispatchEvent(new Event('focus')))
  await button('Connect ChatGPT').click()
  await button('Connect ChatGPT').waitFor({ state: 'hidden' })
  // The user agreed by pressing the button, and no sign-in page was opened for it.
  expect(agents.openedLinks()).toEqual([])
})

test('a missing AI is told at the start, where another one can be chosen', async () => {
  const agents = await startAgents()
  const table = new AnswerTable()
  const home = await makeHome()
  const { codex, environment } = agents
  const options = { table, agents: { claude: join(home, 'nothing'), codex, environment } }
  const { page, invoke, reload } = await openWorkspaceWindow(home, options)
  const dialog = page.getByRole('dialog', { name: 'Claude Code is not installed' })
  const journey = await invoke('setup.get', {})
  // Takes the real answer and moves the start of the setup to this moment, so the window behaves
  // as it does for a new user.
  table.answers['setup.get'] = { ...journey, initialAnchor: new Date().toISOString() }

  await reload()
  await dialog.getByRole('button', { name: 'Continue without AI' }).click()
  await dialog.waitFor({ state: 'hidden' })
  await page.getByRole('button', { name: 'Ask Tavrin' }).click()
  await page.getByRole('button', { name: 'Set up Claude' }).waitFor()

  // The table still gives the same answer, so the dialog comes back after the reload and the other
  // way out can be tried.
  await reload()
  await dialog.getByRole('combobox', { name: 'AI provider' }).click()
  await page.getByRole('option', { name: 'ChatGPT' }).click()
  await dialog.waitFor({ state: 'hidden' })
  await page.getByRole('button', { name: 'ChatGPT · Automatic' }).waitFor()
})

test('a link leads to the AI of a routine, and what could not be saved stays to be saved', async () => {
  const defaultProfile = defaultRunProfile('anthropic')
  // Calendar has a profile of its own, while the briefing has none. That gives Calendar something
  // to lose when it is set back to the default.
  const state: AiProfiles = {
    defaultProfile,
    conversationOverride: null,
    backgroundOverride: null,
    routines: [
      { routineId: 'daily-briefing', title: 'Daily briefing', profile: null },
      { routineId: 'calendar-refresh', title: 'Calendar', profile: defaultProfile },
    ],
  }
  // Applying gives back the old state and names Calendar as failed: the default was saved, but the
  // routine keeps its profile.
  const table = new AnswerTable({
    'settings.aiDefaults.get': state,
    'settings.aiDefaults.apply': { state, failedRoutineIds: ['calendar-refresh'] },
  })
  const { page } = await openWorkspaceWindow(await makeHome(), { table })
  await page.evaluate(() => {
    history.pushState(null, '', '/settings?section=ai&routine=calendar-refresh')
    // Changing the address with pushState sends no event, so the page has to be told by hand that
    // it changed.
    dispatchEvent(new PopStateEvent('popstate'))
  })
  const focused = () => page.evaluate(() => document.activeElement!.textContent)
  // The focused element's text is the routine's title and its provider run together, which shows
  // that the link led to this routine and not just to the section.
  await expect.poll(focused).toBe('CalendarClaude')
  await page.getByLabel('Use default for Calendar').check()
  await page.getByRole('button', { name: 'Save AI settings' }).click()
  await page.getByText('Saved the default. Couldn’t update Calendar.').waitFor()
  // The state that came back still has the old profile for Calendar. If the page simply took it
  // over, the user's choice would be lost; it must stay checked and count as unsaved, ready for
  // another try.
  expect(await page.getByLabel('Use default for Calendar').isChecked()).toBe(true)
  await page.getByText('Unsaved changes').waitFor()
})
