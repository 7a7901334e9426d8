/*
 * Takes the first setup from its start to prepared priorities, once with accounts and once with
 * documents alone. Both tests drive the application through its requests and poll the state of the
 * setup until it has the expected shape, since the work goes on in the background. The first test
 * stops halfway, moves the clock and starts again on the same data. The second lets the scripted
 * model refuse for a while before it answers.
 */
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { tellStory } from './agents/story/story.ts'
import { startAiShell } from './support/startAiShell.ts'

/**
 * Up to five minutes, asked five times a second.
 */
const patience = { timeout: 300_000, interval: 200 }
const none = undefined as never

type Application = Pick<Awaited<ReturnType<typeof startAiShell>>, 'request' | 'shell'>

/**
 * Returns the state that matched, so that a caller can use its other fields without asking again.
 */
async function untilSetup({ request }: Application, expected: object) {
  return vi.waitFor(async () => {
    const journey = await request('setup.get', none)
    expect(journey).toMatchObject(expected)
    return journey
  }, patience)
}

test('the first day is prepared through a pause, a quit and a weekend, with its own meetings', async () => {
  const first = await startAiShell(tellStory({ threadsADay: 1 }))
  const { accounts } = await first.request('connectors.catalog', {
    refresh: true,
    providerId: 'anthropic',
  })
  await first.request('setup.historyWindow.update', { days: 30 })
  // Tried again as long as the start is refused.
  await vi.waitFor(() =>
    first.request('setup.learning.start', {
      selectedExternalAccountIds: accounts.map(({ externalAccountId }) => externalAccountId),
    }),
  )
  await untilSetup(first, { recentStatus: 'running' })
  await first.request('setup.pause', none)
  // Asking for a pause does not mean that it has taken hold, so the quit waits until it has
  // settled.
  await untilSetup(first, { reviewPauseSettled: true })
  await first.quit()

  // Three days of 86,400,000 milliseconds each.
  const later = Date.now() + 3 * 86_400_000
  // Only the date is replaced, and it runs on from there. It must be set before the application
  // starts again, so that the restart finds itself on the later day.
  vi.useFakeTimers({ toFake: ['Date'], now: later, shouldAdvanceTime: true })
  onTestFinished(() => void vi.useRealTimers())
  const again = await first.startAgain()
  const { request, shell } = again
  await vi.waitFor(() => expect(shell.workspace.isOpen).toBe(true), patience)
  await vi.waitFor(() => request('setup.review.resume', none), patience)
  const { firstResult } = await untilSetup(again, { lifecycle: 'ready', reviewPausedAt: null })
  // The Swedish format gives year-month-day, such as 2030-05-01. The time zone matters near
  // midnight: 23:30 UTC on 1 May is already 2 May in Berlin.
  const today = new Date(later).toLocaleDateString('sv', { timeZone: 'Europe/Berlin' })
  expect(firstResult).toMatchObject({ localDate: today })
  // On a slow computer, the pause may come only when the priorities of its own day are there.
  const { items: runs } = await request('routines.history', { routineIds: ['working-picture'] })
  // Leaves out what was completed before the restart. Of the later runs there must be exactly one,
  // so the resumed setup may not prepare the priorities twice.
  const isPrepared = ({ state, completedAt }: (typeof runs)[number]) =>
    state === 'completed' && Date.parse(completedAt!) >= later
  expect(runs.filter(isPrepared)).toHaveLength(1)

  const { handoff } = await request('setup.handoff', none)
  // The setup is completed only after the handoff has been acknowledged with its own token.
  await request('setup.acknowledge', { token: handoff!.token })
  await untilSetup(again, { lifecycle: 'completed', extendedStatus: 'completed' })
  const { items } = await request('routines.history', { routineIds: ['calendar-refresh'] })
  const [current] = items.filter(({ setup }) => setup?.jobKind === 'calendar-current')
  // The first target must be the day of the restart, not the day on which the setup began.
  expect(current).toMatchObject({ state: 'completed', targetIds: [today, expect.anything()] })
})

test('who has no accounts gets priorities from documents, once the AI has an allowance again', async () => {
  const application = await startAiShell({ mail: [], calendar: [] })
  const { request, user, home, agents } = application
  const papers = join(home, 'Papers')
  await mkdir(join(papers, 'Boats'), { recursive: true })
  const text = 'Karin sends the contract for the boat hall to the lawyer by Friday.'
  await writeFile(join(papers, 'Boats', 'Hall.txt'), text)
  // This is no real PDF. The setup has to become ready in spite of it.
  await writeFile(join(papers, 'Broken.pdf'), 'This is none.')
  let resetsAt: Date | undefined
  let answers = 0
  agents.when("the user's executive priorities", (model) => {
    const { prompt } = model
    // Set by the first question alone. Questions in the next ten seconds are refused with this
    // same time, and later ones are answered.
    resetsAt ??= new Date(Date.now() + 10_000)
    if (resetsAt > new Date()) return model.fail({ status: 429, resetsAt })
    // The s flag lets the dot cross line breaks, as the evidence may span several lines.
    const [, json] = /<evidence>\s*(.*?)\s*<\/evidence>/s.exec(prompt)!
    const evidence: { id: string; text: string }[] = JSON.parse(json!)
    const paper = evidence.find((item) => item.text.includes(text))
    // On a busy computer the papers may not have been read yet.
    if (!paper) return { summary: 'Nothing yet.', priorities: [], missingContext: null }
    // Counts just the answers that contain the priority, not refusals or empty answers. The end of
    // the test expects one.
    answers += 1
    const { id } = paper
    const told = {
      title: 'Contract for the boat hall',
      reason: 'Due on Friday.',
      nextAction: 'Ask.',
    }
    // The quote repeats the text of the cited evidence word for word.
    const grounding = [{ evidenceId: id, quote: text }]
    const origin = { origin: 'inferred', pinned: false }
    const priority = { id: crypto.randomUUID(), ...told, ...origin, evidenceIds: [id], grounding }
    return { summary: 'Boats.', priorities: [priority], missingContext: null }
  })

  const choose = (path: string) => {
    user.chosenPath = path
    return request('setup.sources.choose', { kind: 'documents', mode: 'folders' })
  }
  await expect(choose(home)).rejects.toThrow('must be separate folders')
  await choose(join(papers, 'Boats'))
  // Papers contains the folder chosen before. The list must hold this one entry, so the outer
  // folder takes the place of the inner one.
  expect(await choose(papers)).toMatchObject([{ label: 'Papers', status: 'selected' }])
  await vi.waitFor(() => request('setup.learning.start', {}), patience)
  await untilSetup(application, { lifecycle: 'ready', taskPreparation: { status: 'empty' } })
  expect(answers).toBe(1)
})
