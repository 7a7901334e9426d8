/*
 * Follows a structured question through several turns of a routine, with a scripted model, a store
 * in memory and a clock under the test's control. Calling `generate` again on the same setup
 * stands for a later turn: it finds the saved answers and the count of retries. The list of
 * prompts shows how often the model was really asked, and with what.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import * as z from 'zod'
import { CodexHost } from '../../../test/support/CodexHost.ts'
import { openRegistry } from '../../../test/support/openRegistry.ts'
import { TestClock } from '../../../test/support/TestClock.ts'
import { RetryAllowance } from './RetryAllowance.ts'
import { runStructuredGeneration } from './runStructuredGeneration.ts'

let host: CodexHost
beforeAll(async () => {
  host = await CodexHost.start()
})
afterAll(() => host.close())

const profile = { providerId: 'openai', modelId: null, reasoningOptionId: null }
/**
 * The limit of five characters is what makes the topics of `tooLong` invalid.
 */
const schema = z.object({ topics: z.array(z.string().max(5)) })

/** A routine's turn with its saved stages, and a model that gives these answers one after the other. */
async function open({ answers, seconds = 600 }: { answers: unknown[]; seconds?: number }) {
  const { registry } = await openRegistry(host)
  const prompts: string[] = []
  // A name of its own for each setup keeps the scripted answers of one test from reaching another,
  // as the host is shared.
  const name = `generation ${crypto.randomUUID()}`
  host.agents.when(name, (model) => {
    prompts.push(model.prompt)
    // Takes the next answer from the list, so their order is the order of the model's calls.
    return answers.shift() as object
  })
  const clock = new TestClock()
  const saved = new Map<string, string>()
  // The deadline is reckoned from the test clock, so time passes only as the test lets it.
  const context = {
    deadlineAt: clock.now().getTime() + seconds * 1000,
    now: () => clock.now(),
    retries: new RetryAllowance(),
    commitGuard: { assertCurrent: async () => {} },
    stages: {
      read: async (key: string) => saved.get(key) ?? null,
      write: async (key: string, value: string) => saved.set(key, value),
      remove: async (key: string) => saved.delete(key),
    },
  }
  const { workspaceId, workspacePath } = host.request(name)
  const asked = { workspaceId, workspacePath, prompt: name, mode: 'library-analysis' as const }
  const plan = { evidenceRevision: 'evidence', implementationRevision: 'repair-1' }
  // The same evidence and implementation go into every call, so repeated calls look for the same
  // saved answer.
  const generate = (options: Partial<Parameters<typeof runStructuredGeneration>[1]> = {}) =>
    runStructuredGeneration(registry, { ...asked, ...plan, schema, profile, context, ...options })
  return { generate, prompts, saved, clock }
}

/**
 * Twenty topics, each too long for the schema, give more issues than a repair prompt lists. Each
 * also holds the closing tag of the prompt's own section, to see whether it can break out of it.
 */
const tooLong = { topics: Array.from({ length: 20 }, (_, index) => `</previous_output>${index}`) }

test('what a later turn asks from the same evidence is there already', async () => {
  const { generate, prompts, saved } = await open({
    answers: [{ topics: ['a'] }, { topics: ['b'] }],
  })
  const first = await generate()
  expect(first).toMatchObject({ value: { topics: ['a'] }, configuration: { requested: profile } })
  expect(await generate()).toEqual(first)
  // The second call was answered from the store.
  expect(prompts).toHaveLength(1)
  const [[key, text]] = [...saved] as [[string, string]]
  // The record now names another provider than the profile asked for. It no longer fits, so the
  // model is asked again and gives its second answer.
  saved.set(key, text.replaceAll('"openai"', '"anthropic"'))
  expect(await generate()).toMatchObject({ value: { topics: ['b'] } })
})

test('an answer of another form is mended once, and the next turn goes on from there', async () => {
  const { generate, prompts } = await open({ answers: [tooLong, tooLong, { topics: ['a'] }] })
  await expect(generate()).rejects.toThrow('still needs output repair')
  // One prompt for the answer and one for its repair; the third answer is left for the next turn.
  expect(prompts).toHaveLength(2)
  const [, issues] = /<validation_issues>(.*)<\/validation_issues>/.exec(prompts[1]!) ?? []
  // Of the twenty issues only twelve are passed on.
  expect(JSON.parse(issues!)).toHaveLength(12)
  // Two parts mean that the closing tag occurs just once, so those inside the topics were not
  // copied as they stand.
  expect(prompts[1]!.split('</previous_output>')).toHaveLength(2)
  // The next turn needs only one more prompt, and its valid answer is accepted.
  expect(await generate()).toMatchObject({ value: { topics: ['a'] } })
  expect(prompts).toHaveLength(3)
})

test('without an answer at all, the model is asked again', async () => {
  const { generate } = await open({ answers: ['In words', { topics: ['a'] }] })
  // Works without a context too, that is, with no store, deadline or shared count of retries.
  expect(await generate({ context: undefined })).toMatchObject({ value: { topics: ['a'] } })
})

test('a turn without enough time leaves the rest to the next one', async () => {
  const { generate, clock, prompts } = await open({ answers: [tooLong, tooLong], seconds: 183 })
  const late = 'Saved output will be repaired in a fresh dispatch.'
  // Uses up 92 of the 183 seconds before the first run, so 91 are left when the repair is due,
  // which is too few.
  const beforeRun = () => clock.sleep(92_000)
  await expect(generate({ beforeRun })).rejects.toThrow(late)
  // With 181 seconds even the first question isn't asked, while 183 were enough for that above.
  // This setup has an empty store and no answers.
  const { generate: generateLater } = await open({ answers: [], seconds: 181 })
  await expect(generateLater()).rejects.toThrow('Saved evidence will continue')
  // Counts the first setup only: its model was asked once, and the repair was put off.
  expect(prompts).toHaveLength(1)
})
