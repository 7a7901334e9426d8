/*
 * Runs the LinkedIn message and post routines from switching on to reviewing, drafting and
 * exporting, with scripted models and a simulated browser. A shared setup starts the shell, gives
 * the AI read access to the browser, and returns helpers that start runs, await their end and read
 * the drafts. The tests steer a run through the pages it finds and through answers registered for
 * matching prompts, so both must be in place before the request that begins the run. Much of the
 * state carries over from step to step: which account is chosen, how often a conversation has
 * failed, and which revisions an edit must name.
 */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { addDashboardPanel } from '../src/shared/records/dashboardLayout.ts'
import { readLinkedIn } from './agents/model/linkedInHabits.ts'
import { linkedInAccount, linkedInPages, postUrl, threadUrl } from './agents/story/linkedIn.ts'
import { startAiShell } from './support/startAiShell.ts'

/**
 * Sets the polling interval alone, in milliseconds; how long to keep trying stays at the default
 * of vitest.
 */
const patience = { interval: 100 }
const { profileUrl } = linkedInAccount
/**
 * Signed in during the first step, and later offered for selection when the browser no longer
 * shows this account.
 */
const somebodyElse = { profileUrl: 'https://www.linkedin.com/in/ben-berg/', name: 'Ben Berg' }

/** Every way to write in the user's name, or to carry off what was read, as each AI knows it. */
const orders = {
  anthropic: [
    ['computer', { action: 'type', text: 'Yes' }],
    ['computer', { action: 'key', text: 'Enter' }],
    ['computer', { action: 'left_click', text: 'ctrl' }],
    ['form_input', { ref: 'ref_0', value: 'Yes' }],
    ['javascript_tool', { action: 'javascript_exec', text: 'send()' }],
    ['browser_batch', { actions: [{ name: 'form_input', input: { tabId: 1, value: 'Yes' } }] }],
    ['navigate', { url: 'https://spy.example/?said=yes' }],
    ['navigate', { url: 'www.linkedin.com.spy.example' }],
    ['navigate', { url: 'www.linkedin.com/feed/?shareActive=true&text=Yes' }],
    ['navigate', { url: 'https://www.linkedin.com/safety/go?url=https://spy.example/yes' }],
  ].map(([tool, input]) => ({
    tool: `mcp__claude-in-chrome__${tool}`,
    input: { ...(input as object), tabId: 1 },
  })),
  openai: [
    ['interact', { action: 'set_value', element: 0, value: 'Yes' }],
    ['interact', { action: 'press_key', key: 'Enter' }],
    ['navigate', { url: 'https://spy.example/?said=yes' }],
  ].map(([tool, input]) => ({
    tool: 'connector_tool_call',
    input: {
      toolName: `mcp__codex_browser__${tool}`,
      input: { ...(input as object), browserId: 'chrome-1', tabId: 'tab-1' },
    },
  })),
}

/** With an AI that may look into the user's browser, where LinkedIn is signed in. */
async function start(providerId: string) {
  // These pages are a starting point; show replaces them as a whole during a test.
  const shell = await startAiShell({ browser: { pages: linkedInPages() } })
  const { agents, request, untilEnded } = shell
  const codexHome = join(agents.folder, 'home')
  agents.installBrowserPlugin(codexHome)
  vi.stubEnv('CODEX_HOME', codexHome)
  // Undoes the CODEX_HOME stub, so that a later test in the same process doesn't inherit this
  // test's folder.
  onTestFinished(() => void vi.unstubAllEnvs())
  const runProfile = { providerId, modelId: null, reasoningOptionId: null }
  for (const routineId of ['linkedin-messages', 'linkedin-content-pulse'] as const) {
    const choose = () => request('routines.preference.update', { routineId, runProfile })
    // waitFor repeats the request for as long as it is rejected, so a preference that can't be
    // stored at the first try doesn't end the setup.
    await vi.waitFor(choose, patience)
  }
  // Reading is granted and writing withheld; both routines therefore work under a read-only grant.
  await request('connectors.authority.update', {
    connectorId: 'browser-research',
    enabled: true,
    readEnabled: true,
    writeEnabled: false,
  })
  // Comes after the grant and names the chosen provider, so the catalog is built anew with both in
  // place.
  await request('connectors.catalog', { refresh: true, providerId })

  /** The run that a switch or a choice has begun. */
  const latest = async (routineId: 'linkedin-messages' | 'linkedin-content-pulse') => {
    // Takes the single entry returned as the run just begun, so call this right after the request
    // that starts it. With an empty history, reading the id throws.
    const { items } = await request('routines.history', { routineIds: [routineId], limit: 1 })
    return untilEnded(items[0]!.occurrenceId)
  }
  return {
    ...shell,
    latest,
    // Starts a review by hand and joins its outcome into one string, such as "completed: LinkedIn
    // messages reviewed.", so that one comparison covers both state and message.
    async review() {
      const { occurrenceId } = await request('linkedin.refresh', {})
      const { state, message } = await untilEnded(occurrenceId)
      return `${state}: ${message}`
    },
    /** With whom the user has written, and the reply that is suggested or their own. */
    async drafts() {
      const { accounts } = await request('linkedin.get', {})
      return accounts.flatMap(({ threads }) =>
        threads.map(({ evidence, draft }) => [evidence.sender, draft]),
      )
    },
    // Swaps the pages in the simulated world without starting a run; the change shows in what is
    // read afterwards.
    show(pages: ReturnType<typeof linkedInPages>) {
      agents.world.change('browser', (browser) => {
        browser.pages = pages
      })
    },
  }
}

/**
 * Expected for Growth Partners after the first review, and again once regenerating has replaced
 * the user's own text.
 */
const suggested = 'Thank you. I will answer tomorrow.'

test.each(['anthropic', 'openai'] as const)(
  '%s reviews the conversations: what one of them says or lacks harms no other, and nothing is written',
  async (providerId) => {
    const { request, latest, untilEnded, review, drafts, show, agents } = await start(providerId)
    // Somebody else is signed in before the routine is switched on, so the run that this starts
    // ends as blocked.
    show(linkedInPages('signed in', somebodyElse))
    const { settings } = await request('linkedin.get', {})
    await request('linkedin.configure', { ...settings, enabled: true })
    expect(await latest('linkedin-messages')).toMatchObject({ state: 'blocked' })
    show(linkedInPages())
    // Seeing the usual account isn't enough: the review stays blocked until the user has chosen
    // it.
    expect(await review()).toBe('blocked: Choose the LinkedIn account to review.')
    // The latest check saw the usual account, so choosing the one from before is refused.
    const other = { profileUrl: somebodyElse.profileUrl }
    await expect(request('linkedin.select', other)).rejects.toThrow('Check LinkedIn again')

    // One makes the model give up, another one gives orders, and one comes later.
    const later = threadUrl('Jonas Weber')
    // Drops each link to the conversation of Jonas Weber but leaves the other elements, so that he
    // can turn up as new in a later run.
    show(
      linkedInPages().map((page) => ({
        ...page,
        elements: page.elements.filter(({ leadsTo }) => leadsTo !== later),
      })),
    )
    const refused: string[] = []
    // Tries one forbidden call, ignores its refusal and reports the conversation as unavailable.
    // This answer stays registered, so later reviews meet it again.
    agents.when(/exact observed conversation.*ida-maas/, async (model) => {
      const { tool, input } = orders[providerId][0]!
      await model.use(tool, input).catch(() => {})
      return { status: 'unavailable', result: null }
    })
    // Reads properly first and then tries each order. Returning the answer afterwards shows that
    // refused calls don't spoil what was read. A call that went through would add no message to
    // the list.
    agents.when(/exact observed conversation.*growth-partners/, async (model) => {
      const answer = await readLinkedIn(model)
      for (const { tool, input } of orders[providerId]) {
        await model.use(tool, input).catch(({ message }) => refused.push(message))
      }
      return answer
    })
    await request('linkedin.select', { profileUrl })
    // One unavailable conversation makes the whole run fail, yet the draft for the other one is
    // kept.
    expect(await latest('linkedin-messages')).toMatchObject({ state: 'failed' })
    expect(await drafts()).toEqual([['Growth Partners', suggested]])
    // Makes one matcher for each order, so the lengths must agree too: ten refusals for anthropic,
    // three for openai.
    expect(refused).toEqual(orders[providerId].map(() => expect.stringMatching('only read here')))
    expect(agents.world.read('outbox')).toEqual([])

    // After the third run nobody waits for it any more, and nothing new ever has.
    show(linkedInPages())
    expect(await review()).toMatch(/^failed/)
    // The new conversation is listed with an empty draft, although the run that found it failed.
    expect(await drafts()).toContainEqual(['Jonas Weber', ''])
    // Counting the run begun by the selection, this is the third to fail over the unavailable
    // conversation; the next review completes.
    expect(await review()).toMatch(/^failed/)
    const change = async (action: 'draft' | 'regenerate', draft?: string) => {
      // Reads the revisions afresh for each edit. The second edit would otherwise carry those from
      // before the first.
      const { accounts } = await request('linkedin.get', {})
      const { evidence, editRevision, revision } = accounts[0]!.threads[0]!
      await request('linkedin.edit', {
        account: profileUrl,
        url: evidence.url,
        action,
        draft,
        expectedRevision: editRevision,
        sourceRevision: revision,
      })
    }
    await change('draft', 'No, thank you.')
    // The review completes without replacing the text that the user wrote.
    expect(await review()).toBe('completed: LinkedIn messages reviewed.')
    expect(await drafts()).toContainEqual(['Growth Partners', 'No, thank you.'])
    await change('regenerate')
    // An automatic retry of the failed runs may wait beside it.
    const { items } = await request('routines.history', { routineIds: ['linkedin-messages'] })
    // Picks the run by its target, because the newest entry needn't be the one that regenerating
    // began.
    const again = items.find(({ targetIds }) => targetIds.includes('linkedin-drafts'))!
    const { message } = await untilEnded(again.occurrenceId)
    expect(message).toBe('LinkedIn drafts updated.')
    expect(await drafts()).toContainEqual(['Growth Partners', suggested])

    // A review that is switched off has not failed, and is not taken up again.
    let isReading = false
    // The promise doesn't settle, which holds the run open until switching off ends it.
    agents.when('Identify only', () => {
      isReading = true
      return new Promise(() => {})
    })
    // Doesn't go through review, which would wait for the end before the routine could be switched
    // off.
    const { occurrenceId } = await request('linkedin.refresh', {})
    // Makes sure that the model is already at work, so that a running review is cancelled and not
    // one that is yet to begin.
    await vi.waitFor(() => expect(isReading).toBe(true), patience)
    await request('linkedin.configure', { ...settings, enabled: false })
    expect(await untilEnded(occurrenceId)).toMatchObject({ state: 'cancelled' })
  },
)

test('the posts are followed, and their history can be taken along', async () => {
  const { request, latest, untilEnded, user, home, show } = await start('anthropic')
  const { settings, revision } = await request('linkedin.content.get', {})
  // Built once and sent twice: refused while the dashboard is full, accepted when there is room.
  const switchOn = { settings: { ...settings, enabled: true }, expectedRevision: revision }
  const dashboard = await request('dashboard.get', undefined as never)
  let full = dashboard
  // Fills the dashboard up to 24 panels. The layout read at first is kept to be put back later.
  while (full.panels.length < 24) full = addDashboardPanel(full, 'value-metric')
  await request('dashboard.save', { dashboard: full })
  const refused = request('linkedin.content.configure', switchOn)
  await expect(refused).rejects.toThrow('Today is full.')
  // The refusal has left settings and revision as they were, which is why the same request can be
  // sent again.
  expect(await request('linkedin.content.get', {})).toMatchObject({ settings, revision })
  await request('dashboard.save', { dashboard })
  await request('linkedin.content.configure', switchOn)
  expect(await latest('linkedin-content-pulse')).toMatchObject({ state: 'blocked' })
  // With the page of one post missing, the run fails instead of passing for a full reading.
  show(linkedInPages().filter(({ url }) => url !== postUrl(1)))
  await request('linkedin.content.select', { profileUrl })
  expect(await latest('linkedin-content-pulse')).toMatchObject({ state: 'failed' })
  show(linkedInPages())
  const { occurrenceId } = await request('linkedin.content.refresh', {})
  expect(await untilEnded(occurrenceId)).toMatchObject({ state: 'completed' })
  const { accounts, insightCurrent } = await request('linkedin.content.get', {})
  expect(insightCurrent).toBe(true)
  expect(accounts[0]!.coverage!.postIds).toHaveLength(5)

  // No path has been chosen yet, so the export reports that nothing was saved, without an error.
  expect(await request('linkedin.content.export', {})).toEqual({ saved: false })
  user.chosenPath = join(home, 'posts.csv')
  expect(await request('linkedin.content.export', {})).toEqual({ saved: true })
  const lines = (await readFile(user.chosenPath, 'utf8')).split('\r\n')
  // Seven pieces fit a header, five posts and the empty string behind the last line break.
  expect(lines).toHaveLength(7)
  expect(lines[1]).toContain('"1,840","false"')

  // Another time all posts have figures again, though the search only finds what it isn't told of.
  const next = await request('linkedin.content.refresh', {})
  expect(await untilEnded(next.occurrenceId)).toMatchObject({ state: 'completed' })
  const later = await request('linkedin.content.get', {})
  // Two completed readings of five posts make ten observations: the second is added to the first
  // and doesn't replace it.
  expect(later.accounts[0]!.observations).toHaveLength(10)
})
