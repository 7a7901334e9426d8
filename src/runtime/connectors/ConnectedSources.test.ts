/*
 * Runs a whole AI shell against scripted agents to check that the account catalog, the status the
 * model is told and the tool calls it gets through agree with each other. `start` adds a scripted
 * conversation, and `lookAtMail` runs it and folds the outcome into one array, so that a test can
 * flip a switch and compare. The other tests go below that level, to account identification,
 * mailbox listing, draft saving and the tools for reading pages. Each test starts a shell of its
 * own, and most refresh the catalog before they rely on an account.
 */
import { expect, test } from 'vitest'
import { startAiShell } from '../../../test/support/startAiShell.ts'
import { defaultRunProfile } from '../../shared/records/runProfiles.ts'
import { runAiStage } from '../stages/runAiStage.ts'

const address = 'anna.berg@birkholm.example'
const search = 'mcp__claude_ai_Gmail__search_threads'

/** What the user sees of Gmail, what the model is told, and what a conversation really reads. */
async function start() {
  const shell = await startAiShell()
  const { agents, request, events } = shell
  // Filled by the scripted conversation and read by `lookAtMail`. Each run replaces it, so it
  // holds the findings of the last finished look only.
  let seen: unknown[] = []
  agents.when('Any mail?', async (model) => {
    const { connectors } = await model.use<{
      connectors: { connectorId: string; guidance: string }[]
    }>('connector_status', {})
    const status = connectors.find(({ connectorId }) => connectorId === 'gmail')
    // A result and a refusal both end up as a string, so a blocked search gives `false` below
    // instead of breaking off the conversation.
    const found = await model.use(search, { query: 'contract' }).then(JSON.stringify, String)
    seen = [status?.guidance, found.includes('Contract for the new office')]
    return 'Done.'
  })
  return {
    ...shell,
    // Gives, in this order, the account's address, whether it is included, the guidance the model
    // got, and whether the search found the contract mail. The expectations below rely on these
    // positions.
    async lookAtMail() {
      const runProfile = defaultRunProfile('anthropic')
      const { runId } = await request('runtime.start', { prompt: 'Any mail?', runProfile })
      // Matched by run id, since a test looks several times and `events` still holds the
      // completions of earlier runs.
      const isOver = () =>
        events.some(
          ({ channel, payload }) =>
            channel === 'runtime.event' &&
            payload.event.runId === runId &&
            payload.event.type === 'completed',
        )
      // `seen` is set during the run, so reading it before the completion could return the
      // previous look's findings.
      await expect.poll(isOver).toBe(true)
      const [account] = (await request('connectors.catalog', {})).accounts
      return [account?.accountAddress, account?.included, ...seen]
    },
  }
}

test('the settings, the model and its reads agree, whatever the user chooses', async () => {
  const { lookAtMail, request } = await start()
  const { accounts, settingsProviderIds } = await request('connectors.catalog', { refresh: true })
  expect(settingsProviderIds).toEqual(['anthropic'])
  expect(accounts).toMatchObject([{ accountAddress: address, identityState: 'verified' }])
  const { externalAccountId } = accounts[0]!
  expect(await lookAtMail()).toEqual([address, true, expect.stringMatching(/^Connected/), true])

  // Excluding the account leaves its address known. What changes is `included`, the guidance and
  // whether the search gets through.
  await request('connectors.account.preference.update', { externalAccountId, included: false })
  expect(await lookAtMail()).toEqual([address, false, expect.stringMatching(/excluded/), false])

  await request('connectors.account.preference.update', { externalAccountId, included: true })
  const gmail = { connectorId: 'gmail', enabled: true, writeEnabled: false }
  // This switch belongs to the connector and not to the account: `included` stays true while
  // reading stops, and the guidance names the other reason.
  await request('connectors.authority.update', { ...gmail, readEnabled: false })
  expect(await lookAtMail()).toEqual([address, true, expect.stringMatching(/switched off/), false])

  await request('connectors.authority.update', { ...gmail, readEnabled: true })
  expect(await lookAtMail()).toEqual([address, true, expect.stringMatching(/^Connected/), true])
})

// The exclusion has to outlast the address: once the AI account has changed, the address is null,
// but the preference must still hold.
test('an excluded mailbox stays unread when nobody can say any more whose it is', async () => {
  const { lookAtMail, request, agents, services } = await start()
  const { accounts } = await request('connectors.catalog', { refresh: true })
  const { externalAccountId } = accounts[0]!
  await request('connectors.account.preference.update', { externalAccountId, included: false })
  // The last three places of what `lookAtMail` returns; the address in front of them is checked
  // separately.
  const refused = [false, expect.stringMatching(/excluded/), false]

  services.runtime.notices.emit('accountChanged', 'anthropic')
  expect(await lookAtMail()).toEqual([null, ...refused])
  // Even a refresh leaves the address null as long as the mailbox is excluded.
  await request('connectors.catalog', { refresh: true })
  expect(await lookAtMail()).toEqual([null, ...refused])

  await request('connectors.account.preference.update', { externalAccountId, included: true })
  // Both lookups fail during the next refresh, so the address stays unknown although the mailbox
  // is included again. The failures are used up by then: the search in the following look
  // succeeds.
  agents.order('search_threads', { status: 500 })
  agents.order('list_calendars', { status: 500 })
  await request('connectors.catalog', { refresh: true })
  expect(await lookAtMail()).toEqual([null, true, expect.stringMatching(/^Connected/), true])
  // Counts what was asked across all starts of the agent, so an equal number before and after
  // means that the second refresh put no further question to the model.
  const looks = () => agents.starts('claude').flatMap(({ asked }) => asked).length
  const before = looks()
  await request('connectors.catalog', { refresh: true })
  // Each look costs a model run, so that a vain one isn't repeated at once.
  expect(looks()).toBe(before)
})

// `identifyAccounts` passes the failure on to its caller. The refresh after it finds the address,
// which shows that the failed attempt was not held against the connector.
test('while the AI can’t be asked whose accounts they are, no connector is blamed for it', async () => {
  const { request, agents, shell } = await start()
  const { connected } = shell.workspace.require('connectors')
  agents.order('model', { status: 429 })
  const failure = { failureCode: 'usage-exhausted' }
  await expect(connected.identifyAccounts('anthropic')).rejects.toMatchObject(failure)
  const { accounts } = await request('connectors.catalog', { refresh: true })
  expect(accounts).toMatchObject([{ accountAddress: address }])
})

test('who writes from several addresses has one account all the same', async () => {
  // Two of the three messages carry this other sender, so an account taken from the most frequent
  // sender would be the wrong one. The expected address is the mailbox's own.
  const alias = { from: 'Anna <anna@birkholm.example>', folder: 'sent' } as const
  const mail = { to: ['ben@example.com'], text: 'Hello' }
  const messages = [
    { ...mail, at: 'today-1 16:20', subject: 'Offer' },
    { ...mail, ...alias, at: 'today-1 15:20', subject: 'Oak' },
    { ...mail, ...alias, at: 'today-1 14:20', subject: 'Beech' },
  ]
  const { request } = await startAiShell({
    mail: [{ service: 'gmail', address, messages }],
    calendar: [{ service: 'google', address, events: [] }],
  })
  const { accounts } = await request('connectors.catalog', { refresh: true })
  // An array given to `toMatchObject` must match in length too, so a second account for the alias
  // would fail here.
  expect(accounts).toMatchObject([{ accountAddress: address, identityState: 'verified' }])
})

test('it is found out whose an Outlook calendar is, also when its mail is closed to Tavrin', async () => {
  const box = { service: 'outlook', address } as const
  const { request } = await startAiShell({
    mail: [{ ...box, messages: [] }],
    calendar: [{ ...box, events: [] }],
  })
  // Switched off before the refresh, so that mail can't supply the address and the calendar has
  // to.
  const off = { enabled: false, readEnabled: false, writeEnabled: false }
  await request('connectors.authority.update', { connectorId: 'microsoft-mail', ...off })
  const { accounts } = await request('connectors.catalog', { refresh: true })
  expect(accounts).toMatchObject([{ accountAddress: address, identityState: 'verified' }])
})

test('mail counts as missing only once everybody was asked for it', async () => {
  const { agents, shell } = await start()
  const { connected } = shell.workspace.require('connectors')
  const state = async () => {
    const { access } = shell.workspace.require('sources')
    return (await access.listMailAccounts('anthropic')).sourceState
  }
  // Deliberately not awaited yet, so that the state can be read while the provider's answer is
  // still on its way.
  const listing = connected.refreshConnectorInventory({ force: true, providerId: 'anthropic' })
  expect(await state()).toBe('checking')
  await listing
  // The connectors are listed now, but nobody has asked whose they are, so it is too early to
  // report mail as missing.
  expect(await state()).toBe('checking')
  // With both lookups failing, identification ends without an address, and only then does the
  // state move from `checking` to `unavailable`.
  agents.order('search_threads', { status: 500 })
  agents.order('list_calendars', { status: 500 })
  await connected.identifyAccounts('anthropic')
  expect(await state()).toBe('unavailable')
})

test('drafts can be saved as soon as the user lets Tavrin write in the mailbox', async () => {
  const { request, shell, services, agents } = await start()
  await request('connectors.catalog', { refresh: true })
  const find = () => shell.workspace.require('sources').access.listMailAccounts('anthropic')
  const box = { address, provider: 'gmail' }
  const create = 'mcp__claude_ai_Gmail__create_draft'
  // Taken with writing still off, as the counterpart to `after`: the mailbox is ready for reading,
  // but the draft tool is withheld.
  const before = await find()
  expect(before).toMatchObject({
    sourceState: 'ready',
    accounts: [{ ...box, canSaveDraft: false }],
  })
  expect(before.allowedConnectorTools).not.toContain(create)

  const switches = { enabled: true, readEnabled: true, writeEnabled: true }
  await request('connectors.authority.update', { connectorId: 'gmail', ...switches })
  const after = await find()
  expect(after.accounts).toMatchObject([{ ...box, canSaveDraft: true }])
  expect(after.allowedConnectorTools).toContain(create)

  const draft = { to: ['ben@ortiz.example'], subject: 'Re: Contract', body: 'I will sign.' }
  // The run may use the draft tool alone, and `connectorMutation` names the same tool with the
  // exact input to be saved.
  await runAiStage(services.runtime.registry, {
    workspaceId: shell.workspace.requireWorkspaceId(),
    workspacePath: shell.workspace.path!,
    runId: 'save',
    mode: 'email-draft-save',
    prompt: 'Save the supplied reply draft once using the available draft tool.',
    profile: defaultRunProfile('anthropic'),
    allowedConnectorTools: [create],
    externalAccounts: after.externalAccounts,
    connectorMutation: { toolName: create, input: draft },
  })
  // Looks into the simulated mailbox itself, so the draft must really have been stored and not
  // merely reported by the model.
  const [mailbox] = agents.world.read('mail')
  expect(mailbox!.messages.filter(({ folder }) => folder === 'drafts')).toMatchObject([
    { subject: 'Re: Contract', text: 'I will sign.' },
  ])
  // The receipt is found through the run id `save` given above, so the two must stay the same.
  const { governor } = shell.workspace.require('policy')
  expect((await governor.receiptForRun('save')).receipt?.status).toBe('succeeded')
})

test('routines that look at pages get no tool that changes something, though conversations do', async () => {
  const { request, shell } = await start()
  const switches = { enabled: true, readEnabled: true, writeEnabled: true }
  await request('connectors.authority.update', { connectorId: 'browser-research', ...switches })
  await request('connectors.catalog', { refresh: true })
  const { access } = shell.workspace.require('sources')
  // `includeUnaccounted` is set because the browser is no mailbox or calendar with an address to
  // account for.
  const scope = { providerId: 'anthropic', includeUnaccounted: true }
  const { allowedConnectorTools } = await access.resolveAllowedConnectorAccess(scope)
  expect(allowedConnectorTools).toContain('mcp__claude-in-chrome__*')
  const tools = await access.browserResearchTools('anthropic')
  expect(tools).toContain('mcp__claude-in-chrome__read_page')
  // The wildcard would let in every tool of the browser server, including those that change a
  // page, so a routine must get its tools by name.
  expect(tools).not.toContain('mcp__claude-in-chrome__*')
})
