/*
 * Runs a model stage for two providers against a simulated browser that holds LinkedIn pages, and
 * checks the structured answers. The helper `start` prepares the shell, the plugin and the
 * read-only connector, then hands back `ask` and `receive`. `ask` runs one stage with the tools
 * fetched at the start, while `receive` swaps the pages under it. The order of the test matters,
 * because every swap holds for the questions after it.
 */
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import * as z from 'zod'
import { runAiStage } from '../../src/runtime/stages/runAiStage.ts'
import {
  linkedInAccountSchema,
  linkedInThreadEvidenceSchema,
  linkedInThreadRefSchema,
} from '../../src/shared/records/linkedIn.ts'
import { defaultRunProfile } from '../../src/shared/records/runProfiles.ts'
import { startAiShell } from '../support/startAiShell.ts'
import { linkedInAccount, linkedInPages, threadUrl } from './story/linkedIn.ts'

const foundSchema = z.object({
  threads: z.array(linkedInThreadRefSchema),
  cursor: z.string().nullable(),
  complete: z.boolean(),
})

/** What the model finds on LinkedIn when Tavrin asks it to look there. */
async function start(providerId: string) {
  const shell = await startAiShell({ browser: { pages: linkedInPages() } })
  const { agents, request, services } = shell
  const codexHome = join(agents.folder, 'home')
  agents.installBrowserPlugin(codexHome)
  // The variable belongs to the whole process, so it is put back when the test finishes. Otherwise
  // a later test would look in this test's folder.
  vi.stubEnv('CODEX_HOME', codexHome)
  onTestFinished(() => void vi.unstubAllEnvs())
  const switches = { enabled: true, readEnabled: true, writeEnabled: false }
  await request('connectors.authority.update', { connectorId: 'browser-research', ...switches })
  await request('connectors.catalog', { refresh: true, providerId })
  const { access } = shell.shell.workspace.require('sources')
  const tools = await access.browserResearchTools(providerId)
  // `result` may be null in the schema, so that the model can report a status such as
  // `login-required` with nothing to show for it.
  const ask = async (task: string, result: z.ZodType = linkedInThreadEvidenceSchema) => {
    const { value } = await runAiStage(services.runtime.registry, {
      workspaceId: shell.shell.workspace.requireWorkspaceId(),
      workspacePath: shell.workspacePath,
      mode: 'linkedin-review',
      prompt: `Authorized tools: ${JSON.stringify(tools)}\n${task}`,
      profile: defaultRunProfile(providerId),
      allowedConnectorTools: tools,
      requireToolRead: true,
      outputSchema: z.toJSONSchema(z.object({ status: z.string(), result: result.nullable() })),
    })
    return value
  }
  const receive = (...reception: Parameters<typeof linkedInPages>) =>
    agents.world.change('browser', (browser) => {
      browser.pages = linkedInPages(...reception)
    })
  return { ask, receive }
}

test.each(['anthropic', 'openai'])(
  'the model of %s reads LinkedIn in the user’s browser, and says how it was received',
  async (providerId) => {
    const { ask, receive } = await start(providerId)
    const expected = `Expected account: ${JSON.stringify(linkedInAccount)}.`
    const url = threadUrl('Ida Maas')
    const thread = `Read this exact observed conversation: ${JSON.stringify({ url })}`
    expect(await ask('Identify only the signed-in account.', linkedInAccountSchema)).toEqual({
      status: 'ok',
      result: linkedInAccount,
    })
    // `toMatchObject` compares the length of arrays, so exactly two threads must come back. The
    // empty object accepts whatever the second one is.
    expect(await ask(`${expected} Discover at most 2 conversations.`, foundSchema)).toMatchObject({
      status: 'ok',
      result: { threads: [{ url }, {}], complete: false },
    })
    expect(await ask(`${expected} ${thread}`)).toMatchObject({
      result: {
        sender: 'Ida Maas',
        messages: [{ direction: 'outgoing' }, { direction: 'incoming' }],
      },
    })
    // Only the profile URL differs from the expected account, and that alone must lead to
    // `account-changed`.
    receive('signed in', { ...linkedInAccount, profileUrl: 'https://www.linkedin.com/in/other/' })
    expect(await ask(`${expected} ${thread}`)).toMatchObject({ status: 'account-changed' })
    receive('signed out')
    expect(await ask(`${expected} ${thread}`)).toMatchObject({ status: 'login-required' })
  },
)
