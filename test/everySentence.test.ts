/*
 * Holds a long talk in the application's window, brings a second one in from another program's
 * files, and checks that each sentence of both is shown, can be searched for and reaches the
 * prompt of a further AI. The texts of both come from sentencesOf, so the model's answers and the
 * expectations agree. The model's behaviour is arranged before the window opens. Each call of
 * lookForAll also adds an exchange of its own to the conversation it examines.
 */
import { expect, test } from 'vitest'
import { defaultRunProfile } from '../src/shared/records/runProfiles.ts'
import { startAgents } from './agents/startAgents.ts'
import { importAll } from './imports/importAll.ts'
import { sampleSources } from './imports/sampleSources.ts'
import { makeHome } from './support/makeHome.ts'
import { openWorkspaceWindow } from './support/openWindow.ts'
import { startKeyStore } from './support/startKeyStore.ts'
import { startSessionBus } from './support/startSessionBus.ts'

const rounds = 10

/** What is said in one round of a talk, each sentence only once. */
const sentencesOf = (talk: string, round: number) => ({
  question: `Ask ${talk} about berth ${round}.`,
  progress: [
    `Reading ${talk} notes on berth ${round}.`,
    `Comparing ${talk} rents of berth ${round}.`,
  ],
  answer: `The ${talk} berth ${round} is free in May.`,
})

test('every sentence of a long talk, and of the same one brought in, is read, found and known to the next AI', async () => {
  const [agents, bus, home] = [await startAgents(), await startSessionBus(), await makeHome()]
  await startKeyStore(bus)
  // The prompts of the model that sums up; lookForAll reads the latest one.
  const known: string[] = []
  agents.when('Sum it up', (model) => {
    known.push(model.prompt)
    return 'All is told.'
  })
  let isWriting = false
  agents.when('Write the lease', async (model) => {
    await model.say('The lease runs for ten')
    isWriting = true
    // This promise never settles, so the answer stays half written until the response is stopped.
    await new Promise(() => {})
  })
  agents.when(/Ask harbor about berth (\d+)/, async (model) => {
    // The round is read back from the question, so that the model says the very sentences the test
    // will look for.
    const round = Number(/Ask harbor about berth (\d+)/.exec(model.prompt)![1])
    const { progress, answer } = sentencesOf('harbor', round)
    for (const text of progress) {
      await model.say(text)
      await model.use('memory_search', { text: 'berth' })
    }
    return answer
  })
  const { page, invoke } = await openWorkspaceWindow(home, { agents, bus })
  const log = page.getByRole('log')
  const field = page.getByRole('textbox', { name: 'Message', exact: true })
  const say = async (text: string) => {
    await field.fill(text)
    await field.press('Enter')
  }

  /** Opens all work, and looks for each sentence in the page, in the search and in what the AI gets. */
  const lookForAll = async (conversationId: string, sentences: string[]) => {
    // The locator is evaluated anew at each use. A clicked summary no longer matches, so first()
    // is then the next closed one, and the loop below ends when none is left.
    const closed = log.locator('details:not([open]) > summary')
    const missing = async () => {
      // A long talk is drawn in parts.
      while (await closed.count()) await closed.first().click()
      // innerText leaves out what is not rendered, which is why everything has to be opened first.
      const shown = await log.innerText()
      return sentences.filter((text) => !shown.includes(text))
    }
    await expect.poll(missing).toEqual([])

    for (const text of sentences) {
      const { items } = await invoke('runtime.conversations.list', { text, scope: 'active' })
      // Exactly one conversation may be found. Most sentences name their talk, harbor or depot, so
      // one talk does not turn up in a search for the other.
      expect(items.map((item) => [text, item.conversationId])).toEqual([[text, conversationId]])
    }

    const runProfile = defaultRunProfile('openai')
    await invoke('runtime.start', { prompt: 'Sum it up.', conversationId, runProfile })
    await log.getByText('All is told.').waitFor()
    const told = known.at(-1)!
    expect(sentences.filter((text) => !told.includes(text))).toEqual([])
  }

  await page.keyboard.press('Control+j')
  const talk = Array.from({ length: rounds }, (_, round) => sentencesOf('harbor', round))
  for (const { question, answer } of talk) {
    await say(question)
    await log.getByText(answer).waitFor()
    // The answer can be visible before the response is over, so the next question waits until the
    // stop button is gone.
    await page.getByRole('button', { name: 'Stop response' }).waitFor({ state: 'detached' })
  }
  await say('Write the lease.')
  // Stopping any earlier could leave no partial answer to look for.
  await expect.poll(() => isWriting).toBe(true)
  await page.getByRole('button', { name: 'Stop response' }).dblclick()
  await page.getByRole('button', { name: 'Stop response' }).waitFor({ state: 'detached' })
  const { items } = await invoke('runtime.conversations.list', { scope: 'active' })
  const { conversationId } = items[0]!
  const textsOf = ({ question, progress, answer }: (typeof talk)[number]) => [
    question,
    ...progress,
    answer,
  ]
  await lookForAll(conversationId, [
    ...talk.flatMap(textsOf),
    'Write the lease.',
    'The lease runs for ten',
  ])

  // The same talk, as another program has kept it.
  const { sourceId, write } = sampleSources.find((source) => source.sourceId === 'claude-code')!
  const imported = Array.from({ length: rounds }, (_, round) => sentencesOf('depot', round))
  // Counts minutes from one day ago: round 3 is asked at minute 6 and answered at minute 7, so the
  // exchanges follow one another in time.
  const at = (minutes: number) => new Date(Date.now() - 86_400_000 + minutes * 60_000)
  await write(home, [
    {
      id: crypto.randomUUID(),
      title: 'Depot',
      folder: '/home/ana/Depot',
      isArchived: false,
      exchanges: imported.map((texts, round) => ({
        ...texts,
        askedAt: at(2 * round),
        answeredAt: at(2 * round + 1),
      })),
    },
  ])
  await invoke('runtime.conversationImports.refresh', { sourceId })
  const { receipts } = await importAll({ invoke }, sourceId)
  const importedId = receipts[0]!.items[0]!.conversationId!

  // Found by a sentence that gave way to others, it opens there.
  await page.getByRole('button', { name: 'View all conversations' }).click()
  // This is a progress sentence of the first round, not a question or an answer.
  await page.getByLabel('Search all conversations').fill(imported[0]!.progress[1]!)
  await page.getByRole('button', { name: imported[0]!.progress[1]! }).click()
  const match = log.locator('[data-conversation-search-match]')
  // The imported talk must be on the page before lookForAll reads the log.
  await match.waitFor()
  await lookForAll(importedId, imported.flatMap(textsOf))
})
