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
