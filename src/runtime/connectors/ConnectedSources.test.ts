import { expect, test } from 'vitest'
import { startAiShell } from '../../../test/support/startAiShell.ts'

const address = 'anna.berg@birkholm.example'
const search = 'mcp__claude_ai_Gmail__search_threads'

/** What the user sees, what the model is told, and what a run really reads of Gmail. */
async function start(world = {}) {
  const shell = await startAiShell(world)
  const { agents, run, request } = shell
  const states: unknown[] = []
  agents.when('Any mail?', async (model) => {
    const { connectors } = await model.use<{
      connectors: { connectorId: string; guidance: string }[]
    }>('connector_status', {})
    const status = connectors.find(({ connectorId }) => connectorId === 'gmail')
    const found = await model.use(search, { query: 'contract' }).then(JSON.stringify, String)
    states.push([status?.guidance, found.includes('Contract for the new office')])
    return 'Done.'
  })
  return {
    ...shell,
    async lookAtMail() {
      const { allowedConnectorTools, externalAccounts } = await shell.shell.workspace
        .require('sources')
        .access.resolveAllowedConnectorAccess({ providerId: 'anthropic', includeUnaccounted: true })
      await run('anthropic', 'Any mail?', { allowedConnectorTools, externalAccounts })
      const { accounts } = await request('connectors.catalog', {})
      const [account] = accounts
      return [account?.accountAddress, account?.included, ...(states.at(-1) as unknown[])]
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

  await request('connectors.account.preference.update', { externalAccountId, included: false })
  expect(await lookAtMail()).toEqual([address, false, expect.stringMatching(/excluded/), false])

  await request('connectors.account.preference.update', { externalAccountId, included: true })
  const gmail = { connectorId: 'gmail', enabled: true, writeEnabled: false }
  await request('connectors.authority.update', { ...gmail, readEnabled: false })
  expect(await lookAtMail()).toEqual([address, true, expect.stringMatching(/switched off/), false])

  await request('connectors.authority.update', { ...gmail, readEnabled: true })
  expect(await lookAtMail()).toEqual([address, true, expect.stringMatching(/^Connected/), true])
})

test('an excluded mailbox stays unread when nobody can say any more whose it is', async () => {
  const { lookAtMail, request, agents, services } = await start()
  const { accounts } = await request('connectors.catalog', { refresh: true })
  const { externalAccountId } = accounts[0]!
  await request('connectors.account.preference.update', { externalAccountId, included: false })
  const refused = [false, expect.stringMatching(/excluded/), false]

  services.runtime.notices.emit('accountChanged', 'anthropic')
  expect(await lookAtMail()).toEqual([null, ...refused])
  await request('connectors.catalog', { refresh: true })
  expect(await lookAtMail()).toEqual([null, ...refused])

  await request('connectors.account.preference.update', { externalAccountId, included: true })
  agents.order('search_threads', { status: 500 })
  agents.order('list_calendars', { status: 500 })
  await request('connectors.catalog', { refresh: true })
  expect(await lookAtMail()).toEqual([null, true, expect.stringMatching(/^Connected/), true])
  const looks = () => agents.starts('claude').flatMap(({ asked }) => asked).length
  const before = looks()
  await request('connectors.catalog', { refresh: true })
  // Each look costs a model run, so that a vain one isn't repeated at once.
  expect(looks()).toBe(before)
})
