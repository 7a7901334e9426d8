import { mkdir, readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { StandInAgents } from '../../../test/agents/StandInAgents.ts'
import { startTalking } from '../../../test/support/startTalking.ts'

let agents: StandInAgents
beforeAll(async () => {
  agents = await StandInAgents.start()
})
afterAll(() => agents.close())

/** A conversation whose answer ends when the test says so. */
async function startConversation() {
  const talk = await startTalking(agents)
  const { request, runProfile } = talk
  // Does nothing until the agent has been asked and puts the real ending here.
  let answer = (_: unknown) => {}
  // A random question keeps this handler apart from those of other tests, which register on the
  // same agents.
  const question = crypto.randomUUID()
  agents.when(question, async (model) => {
    await model.say('Let me think')
    return new Promise((resolve) => {
      // 'fail' becomes a provider failure with status 500; other values end the answer as they
      // are.
      answer = (ending) => resolve(ending === 'fail' ? model.fail({ status: 500 }) : ending)
    })
  })
  const { runId, conversationId } = await talk.send(question)
  // Queueing is refused without an active run, so the answer must be under way before a test goes
  // on.
  await expect.poll(() => talk.eventsOf(runId).some(({ type }) => type === 'assistant')).toBe(true)
  return {
    ...talk,
    conversationId,
    answer: (ending: unknown) => answer(ending),
    // The label serves as the context's id too, which is why a released file is later known as
    // 'boats.txt'.
    enqueue: (prompt: string, contexts: { label: string }[] = []) =>
      request('runtime.queue.enqueue', {
        conversationId,
        runProfile,
        prompt,
        contexts: contexts.map((context) => ({
          id: context.label,
          kind: 'file' as const,
          detail: 'Text',
          ...context,
        })),
      }),
    waiting: async () =>
      (await request('runtime.queue.list', { conversationId })).turns.map(({ prompt }) => prompt),
    /** The user's messages that have been answered, and how. */
    async said() {
      // The event that ends a run carries no prompt, so it is looked up by run id among the user
      // events. A run still going adds nothing, so the length counts ended runs.
      const { events } = await talk.read(conversationId)
      const prompts = new Map(
        events.flatMap((event) => (event.type === 'user' ? [[event.runId, event.text]] : [])),
      )
      return events.flatMap((event) => {
        if (event.type === 'completed') return [`${prompts.get(event.runId)}: ${event.type}`]
        return event.type === 'failed' ? [`${prompts.get(event.runId)}: ${event.code}`] : []
      })
    },
  }
}

test('queued messages follow each other, after a failure only when the user says so', async () => {
  const talk = await startConversation()
  const first = await talk.enqueue('First')
  await talk.enqueue('Second')
  const third = await talk.enqueue('Third')
  await talk.request('runtime.queue.update', { turnId: first.id, prompt: 'One' })
  expect(await talk.request('runtime.queue.remove', { turnId: third.id })).toEqual({
    removed: true,
  })
  expect(await talk.waiting()).toEqual(['One', 'Second'])
  // Only a completed answer starts the next message by itself, so both must still be waiting after
  // this one.
  talk.answer('fail')
  await expect.poll(talk.said).toHaveLength(1)
  expect(await talk.waiting()).toEqual(['One', 'Second'])
  await expect(talk.enqueue('Late')).rejects.toThrow('Send this message now')

  const { conversationId } = talk
  // Two requests at once, as from a double click: the second joins the start that is under way for
  // 'One' and gets the same run.
  const both = [1, 2].map(() => talk.request('runtime.queue.runNext', { conversationId }))
  const [one, same] = await Promise.all(both)
  expect(one).toEqual(same)
  // The failed question, 'One' and 'Second', which follows unasked because 'One' completed.
  await expect.poll(talk.said).toHaveLength(3)
  expect((await talk.said()).slice(1)).toEqual(['One: completed', 'Second: completed'])
  expect(await talk.waiting()).toEqual([])
  expect(talk.events).toContainEqual({
    channel: 'runtime.queue.changed',
    payload: { conversationId },
  })
  await expect(talk.request('runtime.queue.runNext', { conversationId })).rejects.toThrow(
    'No queued message to run',
  )
})

test('a guided message takes the place of the answer, before those that wait longer', async () => {
  const talk = await startConversation()
  await talk.enqueue('Patient')
  const { id } = await talk.enqueue('Urgent')
  // The running answer is cancelled with this message noted on it, so its end starts 'Urgent' and
  // not 'Patient', the oldest.
  await talk.request('runtime.queue.guide', { turnId: id })
  await expect.poll(talk.said).toHaveLength(3)
  expect(await talk.said()).toEqual([
    expect.stringMatching(/: redirected$/),
    'Urgent: completed',
    'Patient: completed',
  ])
})

test('a message can take the place of an answer that is only beginning', async () => {
  const talk = await startConversation()
  await talk.enqueue('Patient')
  const { id } = await talk.enqueue('Urgent')
  // Holds up the start of 'Patient', which follows the completed answer, long enough to guide in
  // the middle of it.
  agents.order('thread/resume', { delay: 25_000 })
  talk.answer('That is all.')
  // The order is gone once a run has taken it, so 'Patient' is now beginning.
  await expect.poll(() => agents.world.read('orders')).toEqual([])
  // 'Patient' leaves the queue only after its start succeeds. Cut short here, it still waits and
  // follows 'Urgent'.
  await talk.request('runtime.queue.guide', { turnId: id })
  await expect.poll(talk.said).toHaveLength(3)
  expect((await talk.said()).slice(1)).toEqual(['Urgent: completed', 'Patient: completed'])
})

test('a message that is only beginning can still be rewritten and taken back', async () => {
  const talk = await startConversation()
  const { id } = await talk.enqueue('Pay the bill')
  await talk.enqueue('What is next?')
  // One delay for the first start, one for the start that the rewriting brings about.
  for (const _ of [1, 2]) agents.order('thread/resume', { delay: 25_000 })
  talk.answer('That is all.')
  await expect.poll(() => agents.world.read('orders')).toHaveLength(1)
  // Cancels the start, waits for it to fail, stores the new prompt and starts again, which uses up
  // the second delay.
  await talk.request('runtime.queue.update', { turnId: id, prompt: 'Pay half of it' })
  await expect.poll(() => agents.world.read('orders')).toEqual([])
  expect(await talk.waiting()).toEqual(['Pay half of it', 'What is next?'])
  // Taking back a message that was beginning also moves the queue on, or 'What is next?' would be
  // stuck.
  await talk.request('runtime.queue.remove', { turnId: id })
  await expect.poll(talk.said).toHaveLength(2)
  expect((await talk.said())[1]).toBe('What is next?: completed')
})

test('a guided message that could not be sent waits on, and the window learns of it', async () => {
  const talk = await startConversation()
  const { id } = await talk.enqueue('Urgent')
  const changes = () => talk.events.filter(({ channel }) => channel === 'runtime.queue.changed')
  expect(changes()).toHaveLength(1)
  agents.order('thread/resume', { error: 'No room' })
  await talk.request('runtime.queue.guide', { turnId: id })
  // The first change came from queueing. The second comes from the failed start, as the window
  // expected the message to go.
  await expect.poll(() => changes().length).toBe(2)
  expect(await talk.waiting()).toEqual(['Urgent'])
})

test('a message is not left behind when the answer ends while its files are still read', async () => {
  const talk = await startConversation()
  // Set once the file is being read; calling it lets the reading finish.
  let read: (() => void) | undefined
  const released: string[] = []
  talk.services.conversations.ports.attachments = {
    authorizedRoots: () => [],
    release: (ids) => released.push(...ids),
    async resolve(contexts) {
      await new Promise<void>((resolve) => {
        read = resolve
      })
      return contexts.map((context) => ({
        ...context,
        content: 'Twelve boats',
        mediaType: 'text/plain',
        encoding: 'utf8',
        truncated: false,
      }))
    },
  }
  const queued = talk.enqueue('How many?', [{ label: 'boats.txt' }])
  // By now the check for an active run has passed, but the message isn't in the queue yet.
  await expect.poll(() => read).toBeDefined()
  talk.answer('That is all.')
  // The answer ends with an empty queue, so nothing follows it. Queueing itself must notice this
  // afterwards.
  await expect.poll(talk.said).toHaveLength(1)
  read!()
  await queued
  await expect.poll(talk.said).toContain('How many?: completed')
  // The content read while queueing is what the agent gets.
  expect(agents.starts('codex').at(-1)!.asked.at(-1)!.prompt).toContain('Twelve boats')
  expect(released).toEqual(['boats.txt'])
})

test("a message that can't be taken out of the queue is still sent only once", async () => {
  const talk = await startConversation()
  await talk.enqueue('Pay the bill')
  const folder = join(talk.home, 'conversation-queue')
  const [name] = await readdir(folder)
  // What is in the queue is known, but nothing takes the place of a folder that isn't empty.
  await rm(join(folder, name!))
  // A filled folder under the name of the queue's file makes its replacement fail, so the message
  // can't be removed on disk.
  await mkdir(join(folder, name!, 'full'), { recursive: true })
  talk.answer('That is all.')
  await expect.poll(talk.said).toContain('Pay the bill: completed')
  const { conversationId } = talk
  // The failed removal is only recorded. The message is remembered as sent and so is no longer
  // found, whatever the queue holds.
  await expect(talk.request('runtime.queue.runNext', { conversationId })).rejects.toThrow(
    'No queued message to run',
  )
  expect((await talk.said()).slice(1)).toEqual(['Pay the bill: completed'])
  expect(await talk.waiting()).toEqual([])
})
