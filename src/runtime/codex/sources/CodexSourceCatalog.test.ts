/*
 * Follows mail from the ChatGPT apps to what a conversation gets to read, while the tests swap the
 * mailbox, add a second one or let the profile fail. The start helper scripts a model that
 * searches the mail and reads what it finds; readMail runs it with the access allowed at that
 * moment, and account looks up the mail account in the catalog. So the user's choice can be
 * compared with what is really read.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { startAiShell } from '../../../../test/support/startAiShell.ts'

const anna = 'anna.berg@birkholm.example'
const eva = 'eva@private.example'
const boxOf = (address: string, subject: string) => ({
  service: 'gmail' as const,
  address,
  messages: [{ at: 'today-1 16:20', from: 'ben@example.com', subject, text: subject }],
})

/** The application of a user of ChatGPT, and what a conversation reads of the mail. */
async function start() {
  const shell = await startAiShell({ mail: [boxOf(anna, 'Contract')] })
  const { agents, run, request } = shell
  let read = ''
  agents.when('Any mail?', async (model) => {
    const call = (tool: string, input: object) =>
      model
        .use('connector_tool_call', { toolName: `mcp__codex_gmail__${tool}`, input })
        .then(JSON.stringify, String)
    const found = await call('search_email_ids', { query: '' })
    // The ids are the first bracketed list in the answer. Without one there is nothing to fetch,
    // and the answer itself, such as an error text, counts as what was read.
    const ids = JSON.parse(/\[.*?\]/.exec(found)?.[0] ?? '[]')
    read = ids.length > 0 ? await call('batch_read_email', { message_ids: ids }) : found
    return 'Done.'
  })
  const { access } = shell.shell.workspace.require('sources')
  return {
    ...shell,
    async readMail() {
      // Resolved anew for each run, so that a changed preference counts from the next one.
      const allowed = await access.resolveAllowedConnectorAccess({ providerId: 'openai' })
      await run('openai', 'Any mail?', allowed)
      return read
    },
    async account() {
      const { accounts } = await request('connectors.catalog', { providerId: 'openai' })
      return accounts.find(({ resources }) =>
        resources.some(({ resource }) => resource === 'mail'),
      )!
    },
  }
}

test('a conversation reads the mail of the account that the user allows, and no other', async () => {
  const { readMail, account, request, agents } = await start()
  expect(await readMail()).toContain('Contract')
  const { externalAccountId, accountAddress } = await account()
  expect(accountAddress).toBe(anna)

  await request('connectors.account.preference.update', { externalAccountId, included: false })
  expect(await readMail()).not.toContain('Contract')

  // A failed look at the account lets nobody in.
  agents.order('get_profile', { status: 500 })
  // The refresh asks for the profile again and gets an error; address and choice must outlast it.
  await request('connectors.catalog', { refresh: true, providerId: 'openai' })
  expect(await account()).toMatchObject({ included: false, accountAddress: anna })

  await request('connectors.account.preference.update', { externalAccountId, included: true })
  expect(await readMail()).toContain('Contract')
})

test('another account behind the same app is asked for its name before it is read', async () => {
  const { readMail, account, agents } = await start()
  await readMail()
  agents.world.change('mail', (boxes) => boxes.splice(0, 1, boxOf(eva, 'Holidays')))
  // A list of tools counts for so long.
  await wait(2100)
  // The old listing has run out after 2000 ms, so the tools are loaded again and the new account
  // is noticed.
  await readMail()
  expect(await account()).toMatchObject({ accountAddress: eva, identityState: 'changed' })
})

test('of an app with two accounts nothing is read, all others go on', async () => {
  const { shell, agents } = await start()
  // Added beside the first account, so the mail app now has two; even the first one's tools must
  // go.
  agents.world.change('mail', (boxes) => boxes.push(boxOf(eva, 'Holidays')))
  const tools = await shell.workspace.require('connectors').sources.openai!.tools()
  const servers = new Set(tools.map(({ connectorId }) => connectorId))
  expect([...servers]).toEqual(['google-calendar'])
})
