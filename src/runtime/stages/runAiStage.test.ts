/*
 * Runs `runAiStage` and `runRuntimeStage` against a real registry and a scripted host, which
 * answers by words in the prompt. The first tests cover how an answer is read, how a missing model
 * falls back and how failures reach the caller. The last group slows the model down and measures
 * when a stage past its limit may go on. The host is shared by these tests, while each question
 * opens a registry of its own.
 */
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import { CodexHost } from '../../../test/support/CodexHost.ts'
import { openRegistry } from '../../../test/support/openRegistry.ts'
import { runAiStage } from './runAiStage.ts'
import { runRuntimeStage } from './runRuntimeStage.ts'

let host: CodexHost
beforeAll(async () => {
  host = await CodexHost.start()
})
afterAll(() => host.close())

const profile = { providerId: 'openai', modelId: 'gpt-5.4', reasoningOptionId: 'high' }

/**
 * The options come last, so a test can replace the defaults as well as add to them.
 */
async function ask(prompt: string, options: Partial<Parameters<typeof runAiStage>[1]> = {}) {
  const { registry } = await openRegistry(host)
  const { workspaceId, workspacePath } = host.request(prompt)
  const asked = { workspaceId, workspacePath, prompt, mode: 'email-triage' as const }
  return runAiStage(registry, { ...asked, ...options })
}

test('a question is answered in the form that was asked for, or as the model likes', async () => {
  const schema = { type: 'object', properties: { urgent: { type: 'boolean' } } }
  host.agents.when('urgent', { urgent: true })
  host.agents.when('fence', '```json\n{ "urgent": false }\n```')
  const started: string[] = []
  const answer = await ask('Is it urgent?', {
    profile,
    outputSchema: { ...schema, required: ['urgent'], additionalProperties: false },
    beforeRun: (runId) => started.push(runId),
  })
  expect(answer).toMatchObject({
    value: { urgent: true },
    configuration: { requested: profile, effective: profile, fallbackReason: null },
  })
  // `beforeRun` is called once for a run.
  expect(started).toHaveLength(1)
  // No schema is given here, so the value comes from the fenced JSON in the text.
  expect(await ask('Within a fence')).toMatchObject({ value: { urgent: false } })
  // Plain words give no value, and without a profile there is no configuration to report.
  expect(await ask('Hello')).toMatchObject({ value: undefined, configuration: undefined })
})

test('a model that is gone falls back, and the answer says so', async () => {
  // The request keeps the model that is gone; only `effective` and `fallbackReason` tell what was
  // used instead.
  const { configuration } = await ask('Hello', { profile: { ...profile, modelId: 'gone' } })
  expect(configuration).toMatchObject({
    requested: { modelId: 'gone' },
    effective: { reasoningOptionId: null },
    fallbackReason: 'gone is no longer available. The provider default will be used.',
  })
})

test.each([
  {
    name: 'the provider refuses it',
    prompt: 'too much',
    options: {},
    failure: { failureCode: 'usage-exhausted' },
  },
  {
    name: 'it had to read a page and did not',
    prompt: 'Hello',
    options: { requireToolRead: true },
    failure: { failureCode: 'invalid-output' },
  },
  {
    name: 'there is no place for it',
    prompt: 'Hello',
    options: {
      // The stage passes this error on unchanged, so the caller sees its own message and no
      // failure code.
      beforeRun: () => {
        throw new Error('No place')
      },
    },
    failure: { message: 'No place' },
  },
])('a question fails when $name', async ({ prompt, options, failure }) => {
  host.agents.when('too much', (model) => model.fail({ status: 429 }))
  await expect(ask(prompt, options)).rejects.toMatchObject(failure)
})

describe('a stage that has reached its time limit', () => {
  // Long enough, at 620 characters, to be still growing when the limit of 2500 ms comes.
  const answer = { text: 'A long answer with many words. '.repeat(20) }
  // Gives back how the stage ended, either the type of its last event or a failure code, with the
  // time it took and the signal of its run.
  const run = async (prompt: string, maxMs: number) => {
    const { registry, runtime } = await openRegistry(host)
    host.agents.when('slow answer', answer)
    host.agents.when('slow talk', answer.text)
    await runtime.connect()
    // Set after connecting, and only for this registry's turn with the host.
    host.agents.world.change('codex', (codex) => {
      codex.pace = 30
    })
    const schema = { type: 'object', properties: { text: { type: 'string' } }, required: ['text'] }
    const request = { ...host.request(prompt), outputSchema: schema, mode: 'routine' as const }
    const start = performance.now()
    const ended = await runRuntimeStage({
      timeoutMs: 2500,
      completionGrace: { maxMs, idleMs: 10_000 },
      start: () => registry.start(request),
      async consume({ events }) {
        let last = ''
        for await (const event of events) last = event.type
        return last
      },
    }).catch(({ failureCode }) => failureCode)
    return { ended, took: performance.now() - start, signal: registry.signalForRun(request.runId) }
  }

  // The limit is 2500 ms, and `maxMs` is added to it as the hard end: with 100 the stage is over
  // at about 2600 ms even though the answer still grows. Plain talk doesn't begin like a JSON
  // object, so it earns no extra time and ends at the limit itself.
  test.each([
    {
      name: 'goes on while its answer grows',
      prompt: 'slow answer',
      maxMs: 30_000,
      ended: 'completed',
    },
    { name: 'but not for ever', prompt: 'slow answer', maxMs: 100, ended: 'timeout' },
    {
      name: 'ends when the model only talks',
      prompt: 'slow talk',
      maxMs: 30_000,
      ended: 'timeout',
    },
  ])('$name', async ({ prompt, maxMs, ended }) => {
    const result = await run(prompt, maxMs)
    expect(result.ended).toBe(ended)
    expect(result.took).toBeGreaterThan(2490) // Timers may come a little early.
    // The run must end along with the stage, if a moment later. A registry that no longer has a
    // signal for it counts as ended too.
    await expect.poll(() => result.signal?.aborted ?? true).toBe(true)
  })
})
