import { expect, test, vi } from 'vitest'
import { changeMailbox, type MailEntry } from './agents/sources/mailbox.ts'
import { makeMail } from './agents/sources/makeMail.ts'
import { startAiShell } from './support/startAiShell.ts'

const patience = { timeout: 60_000, interval: 100 }
const mailboxes = [
  { service: 'gmail' as const, address: 'anna.berg@birkholm.example' },
  { service: 'outlook' as const, address: 'anna@birkholm.example' },
]

/** The application with two mailboxes, and the AI that reads them. */
async function openMail(providerId: string, messages: MailEntry[][]) {
  const mail = mailboxes.map((box, index) => ({ ...box, messages: messages[index] ?? [] }))
  const opened = await startAiShell({ claude: { hasRareTools: true }, mail, calendar: [] })
  const { request, agents, shell } = opened
  const runProfile = { providerId, modelId: null, reasoningOptionId: null }
  for (const connectorId of ['gmail', 'microsoft-mail'] as const) {
    const allowed = { connectorId, enabled: true, readEnabled: true, writeEnabled: true }
    await shell.workspace.require('policy').authority.updateConnectorAuthority(allowed)
  }
  await request('connectors.catalog', { refresh: true, providerId })
  const routineId = 'email-triage'
  await vi.waitFor(() => request('routines.preference.update', { routineId, runProfile }), patience)
  return {
    ...opened,
    /** "Run now", until the end. */
    async check() {
      const { occurrenceId } = await request('routines.runNow', { routineId })
      return vi.waitFor(async () => {
        const run = await request('routines.occurrence', { occurrenceId })
        expect(run?.completedAt).toBeTruthy()
        return run!
      }, patience)
    },
    view: () => request('email.triage.get', undefined as never),
    change: (edit: (all: MailEntry[]) => void, box = mailboxes[0]!) =>
      changeMailbox(agents.world, box, edit),
    judged: () =>
      agents
        .starts()
        .flatMap(({ asked }) => asked)
        .filter(({ prompt }) => prompt.includes('Choose which of the threads below')).length,
  }
}

test.each(['anthropic', 'openai'])(
  '%s judges each thread of a busy week once',
  async (providerId) => {
    const messages = makeMail({ threads: 20, longest: 6, hasHostile: true })
    const { check, view, judged, agents } = await openMail(providerId, [
      messages,
      messages.slice(0, 12),
    ])
    const run = await check()
    if (run.state !== 'completed')
      console.log(
        JSON.stringify(
          [run.stepReceipts, (await view()).accounts.map((a) => a.status)],
          null,
          1,
        ).slice(0, 6000),
      )
    expect(run).toMatchObject({ state: 'completed', attention: 'none' })
    const { items, pending, accounts } = await view()
    expect([pending, accounts.map(({ status }) => status.state)]).toEqual([0, ['ready', 'ready']])
    expect(items.length).toBeGreaterThan(10)
    const count = judged()
    await check()
    expect(judged()).toBe(count)
    expect(agents.world.read('outbox')).toEqual([])
  },
  180_000,
)
