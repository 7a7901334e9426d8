/*
 * Follows what a user writes, attaches, dictates or queues in the message composer, and checks
 * where it ends up when sending is slow, refused, stopped or cut off by a quit. The first two
 * tests answer the page from a table and hold a start back, by a gate or a stored rejection, until
 * the moment they need. The others use scripted agents, transcription programs or a second window
 * on the same home. All of them reach the composer through findComposer, whose write adds to the
 * text that is already there.
 */
import { readFile, writeFile } from 'node:fs/promises'
import type { Locator, Page } from 'playwright-core'
import { expect, test } from 'vitest'
import type { RequestOf } from '../src/shared/contract/ChannelContract.ts'
import { ProductError } from '../src/shared/errors/ProductError.ts'
import { defaultRunProfile } from '../src/shared/records/runProfiles.ts'
import { startAgents } from './agents/startAgents.ts'
import { AnsweredConversations } from './support/AnsweredConversations.ts'
import { AnswerTable } from './support/AnswerTable.ts'
import { makeExchange, makeRun } from './support/conversations.ts'
import { makeHome } from './support/makeHome.ts'
import { makeTranscriptionPrograms } from './support/makeTranscriptionPrograms.ts'
import { openWindow, openWorkspaceWindow } from './support/openWindow.ts'
import { startKeyStore } from './support/startKeyStore.ts'
import { startSessionBus } from './support/startSessionBus.ts'

/** The composer as its user knows it. */
function findComposer(page: Page) {
  // Locators search again at each use, so one result stays good when the page changes the
  // conversation or replaces its elements.
  const composer = page.getByRole('region', { name: 'Message composer' })
  const field = composer.getByRole('textbox', { name: 'Message', exact: true })
  return {
    field,
    button: (name: string) => composer.getByRole('button', { name, exact: true }),
    queue: composer.getByRole('region', { name: 'Queued messages' }),
    attached: composer.getByRole('list', { name: 'Included information' }),
    alert: composer.getByRole('alert'),
    async write(text: string) {
      // Types key by key where the cursor stands, so 'Half' followed by ' more' gives 'Half more',
      // while fill would replace the text. An empty text only moves the focus.
      await field.focus()
      await page.keyboard.type(text)
    },
  }
}

/** Answers whether the field also takes the text. */
function pastePicture(field: Locator, text = '', count = 1) {
  return field.evaluate(
    (element, pasted) => {
      const clipboardData = new DataTransfer()
      const bytes = Uint8Array.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a])
      for (let added = 0; added < pasted.count; added++)
        clipboardData.items.add(new File([bytes], 'image.png', { type: 'image/png' }))
      if (pasted.text) clipboardData.setData('text/plain', pasted.text)
      const options = { clipboardData, bubbles: true, cancelable: true }
      // Gives false when a listener on the page prevented the default, which means that the page
      // took the paste for itself. Without cancelable it would be true whatever the page did.
      return element.dispatchEvent(new ClipboardEvent('paste', options))
    },
    { text, count },
  )
}

/**
 * Reports the provider it is asked about as ready, so that nothing in the setup keeps the page
 * from sending.
 */
const makeRuntime = ({ providerId = 'anthropic' }: RequestOf<'runtime.setup.inspect'>) => ({
  schemaVersion: 1 as const,
  providerId,
  runtimeDisplayName: 'Claude Code',
  health: {
    status: 'healthy' as const,
    code: 'ready' as const,
    message: 'Ready',
    executablePath: null,
    version: null,
    checkedAt: new Date().toISOString(),
  },
  canChooseExecutable: true,
  canSignOut: true,
  canSwitchAccount: true,
})

/** Something that goes on when the test says so. */
function makeGate() {
  // The empty function only fills the variable until the promise is made. Its executor runs at
  // once, so the open that is returned already resolves it. A gate opens for good: whoever waits
  // later passes straight away, and holding something back again takes a new gate.
  let open = () => {}
  const opened = new Promise<void>((resolve) => {
    open = resolve
  })
  return { open, opened }
}

test('every word and file goes where the page says, however slow or broken the rest is', async () => {
  const conversations = new AnsweredConversations()
  conversations.add('Harbor', [makeExchange(1)])
  conversations.add('Depot', [makeExchange(2)])
  const starts: RequestOf<'runtime.start'>[] = []
  let start = makeGate()
  let failure: ProductError | null = null
  const released: string[] = []
  let files = 0
  let pictures = 0
  const table = new AnswerTable({
    ...conversations.answers,
    'runtime.setup.inspect': makeRuntime,
    'runtime.start': async (request) => {
      // Noted before the wait, so starts also counts requests that are still held back.
      starts.push(request)
      // Looks up the gate that is current when the request comes, while failure is read only after
      // the wait. A request that has begun to wait keeps its gate, even if start is replaced
      // meanwhile.
      await start.opened
      if (failure) throw failure
      // A request without a conversation founds Fresh; the page learns that name only from the
      // answer.
      const { conversationId = 'Fresh', prompt, runId = '' } = request
      const run = makeRun(runId, [
        { type: 'user', text: prompt },
        { type: 'completed', sessionId: null },
      ])
      if (conversationId === 'Fresh') conversations.add('Fresh', [run])
      else conversations.append(conversationId, run)
      // It ends before its start is answered.
      for (const event of run) table.send('runtime.event', { event, conversationId })
      return { runId, conversationId, startedAt: run[0]!.occurredAt }
    },
    // The answers are short.
    'runtime.queue.enqueue': () => {
      // A message that tries the queue is refused, so 'Two' has to come by way of runtime.start to
      // be counted.
      throw new ProductError('conflict', 'The conversation is not currently running.')
    },
    'conversation.context.choose': () => {
      // Counts up before use, giving file 1, file 2 and so on, so an id tells later which message
      // a file went with.
      const id = `file ${++files}`
      return [{ id, kind: 'file', label: `${id}.pdf`, detail: 'Documents' }]
    },
    'conversation.context.register-clipboard-images': () => [
      {
        id: `picture ${++pictures}`,
        kind: 'file',
        label: `Picture ${pictures}`,
        detail: 'Clipboard',
      },
    ],
    'conversation.context.release': ({ referenceIds }) => {
      released.push(...referenceIds)
      return { released: referenceIds.length }
    },
  })
  const questions = [{ id: 'sender', title: 'Who signs it?', options: [] }]
  const question = { type: 'interaction' as const, requestId: 'ask', state: 'pending', questions }
  conversations.add('Lease', [makeRun('lease', [{ type: 'user', text: 'Write it.' }, question])])
  const { page } = await openWorkspaceWindow(await makeHome(), { table })
  const { field, button, attached, alert, write } = findComposer(page)
  const attach = async (file: string) => {
    await button('Add information').click()
    await page.getByRole('menuitem', { name: 'Attach files' }).click()
    // The file has to be in the list before the test goes on, or the next Enter could send the
    // message without it.
    await attached.getByText(file).waitFor()
  }
  const open = (name: string) => page.getByRole('button', { name }).click()
  await page.keyboard.press('Control+j')

  // A picture is attached. Copied cells come with a picture of them, and their text is pasted too.
  expect([await pastePicture(field), await pastePicture(field, 'A1')]).toEqual([false, true])
  // Nobody should believe that more went along than did.
  await pastePicture(field, '', 11)
  await alert.getByText('Left out: image.png.').waitFor()
  // Each paste is answered with one reference, however many pictures it held, so three pastes
  // leave Picture 1 to 3. The order of removal is the order in which released must list them at
  // the end.
  for (const number of [3, 2, 1]) await button(`Remove Picture ${number}`).click()

  // What is written while a message is being sent belongs to the next one.
  await attach('file 1.pdf')
  await write('One')
  await page.keyboard.press('Enter')
  await write('Two')
  await attach('file 2.pdf')
  await page.keyboard.press('Enter')
  await write('Half')
  // Until here 'One' is held back, 'Two' waits behind it and 'Half' is still being written. Only
  // the answer to 'One' names the conversation that 'Two' must carry.
  start.open()
  await page.getByRole('heading', { name: 'Fresh' }).waitFor()
  await expect.poll(() => starts.length).toBe(2)
  expect(starts).toMatchObject([
    { prompt: 'One', contexts: [{ id: 'file 1' }] },
    { prompt: 'Two', conversationId: 'Fresh', contexts: [{ id: 'file 2' }] },
  ])
  await expect.poll(() => field.inputValue()).toBe('Half')
  await attach('file 3.pdf')

  // Nothing goes into a conversation that is not open yet, nor into the one before.
  const reading = makeGate()
  // Keeps Harbor from being read until the test opens the gate, so the next words and the Enter
  // fall into the time between two conversations.
  conversations.beforeRead = () => reading.opened
  await open('Read Harbor')
  await write(' more')
  await page.keyboard.press('Enter')
  await page.getByText('You can send when the conversation is open').waitFor()
  reading.open()
  await page.getByText('Answer 1').waitFor()
  // Checked after the conversation has opened, so an Enter that was merely put off and sent then
  // would show as a third start.
  expect(starts).toHaveLength(2)

  // A message that comes back doesn't get into what is written elsewhere by then.
  start = makeGate()
  // Never set back, so from here on a start is refused as soon as its gate is open.
  failure = new ProductError('conflict', 'The AI is busy.')
  await field.press('Enter')
  await expect.poll(() => starts.length).toBe(3)
  // The unsent text and its file came along from Fresh to Harbor, and the message goes to the
  // conversation that is now open.
  expect(starts[2]).toMatchObject({
    prompt: 'Half more',
    conversationId: 'Harbor',
    contexts: [{ id: 'file 3' }],
  })
  await open('Read Depot')
  await page.getByText('Answer 2').waitFor()
  await write('Three')
  // The refusal arrives while the user is in Depot with 'Three' in the field. The message is
  // therefore offered in an alert, and enters the field only when asked, in front of what stands
  // there.
  start.open()
  await alert.getByText('“Half more”').waitFor()
  await expect.poll(() => field.inputValue()).toBe('Three')
  await button('Write it here').click()
  await expect.poll(() => field.inputValue()).toBe('Half more\nThree')
  await attached.getByText('file 3.pdf').waitFor()

  // Where the user still is, it simply stands in the field again.
  await page.keyboard.press('Enter')
  // The gate is already open, so this start fails at once, and the text returns without the user
  // having to fetch it.
  await alert.getByText('The AI is busy.').waitFor()
  await expect.poll(() => field.inputValue()).toBe('Half more\nThree')

  // A new conversation begins without it, but the arrow key brings it back.
  await page.getByRole('button', { name: 'New conversation' }).click()
  await expect.poll(() => field.inputValue()).toBe('')
  await write('Four')
  // 'Four' was never sent, so stepping back to the older text must keep it for the way down.
  await page.keyboard.press('ArrowUp')
  await expect.poll(() => field.inputValue()).toBe('Half more\nThree')
  await page.keyboard.press('ArrowDown')
  await expect.poll(() => field.inputValue()).toBe('Four')
  // file 1 and file 2 went with their messages and must not be in this list. file 3 came back
  // twice with a refused message and is still released just once.
  await expect.poll(() => released).toEqual(['picture 3', 'picture 2', 'picture 1', 'file 3'])

  // Whoever looks something up before they answer the assistant finds their words again.
  const answer = page.getByRole('textbox', { name: 'Who signs it?' })
  await open('Read Lease')
  await answer.fill('Clara and')
  await open('Read Depot')
  await page.getByText('Answer 2').waitFor()
  await open('Read Lease')
  await answer.waitFor()
  await expect.poll(() => answer.inputValue()).toBe('Clara and')
})

test('whoever waits for an agent that hangs can go on elsewhere, and stop it', async () => {
  const conversations = new AnsweredConversations()
  conversations.add('Harbor', [makeExchange(1)])
  conversations.add('Depot', [makeExchange(2)])
  // Holds the reject function of each start that hangs, by run, so that a cancel can end exactly
  // that one.
  const starting = new Map<string, (failure: ProductError) => void>()
  const table = new AnswerTable({
    ...conversations.answers,
    'runtime.setup.inspect': makeRuntime,
    'runtime.start': ({ runId = '', conversationId = '' }) =>
      conversationId === 'Harbor'
        ? new Promise((_, reject) => starting.set(runId, reject))
        : { runId, conversationId, startedAt: new Date().toISOString() },
    'runtime.cancel': ({ runId }) => {
      // The page names the run itself when it asks for the start, which is why it can cancel one
      // whose start has not been answered. The held start then fails as cancelled.
      starting.get(runId)!(new ProductError('cancelled', 'Run cancelled.'))
      return { cancelled: true }
    },
  })
  const { page } = await openWorkspaceWindow(await makeHome(), { table })
  const { field, button, alert, write } = findComposer(page)
  const log = page.getByRole('log')
  const open = (name: string) => page.getByRole('button', { name: `Read ${name}` }).click()
  await page.keyboard.press('Control+j')
  await open('Harbor')
  await log.getByText('question 1').waitFor()
  await write('Are you there?')
  await page.keyboard.press('Enter')
  await button('Stop response').waitFor()

  await open('Depot')
  await log.getByText('question 2').waitFor()
  // The run that hangs belongs to Harbor, so Depot must not offer to stop it.
  await button('Stop response').waitFor({ state: 'detached' })
  await write('And you?')
  await page.keyboard.press('Enter')
  await expect.poll(() => field.inputValue()).toBe('')

  await open('Harbor')
  await log.getByText('Are you there?').waitFor()
  await button('Stop response').click()
  await expect.poll(() => field.inputValue()).toBe('Are you there?')
  // A stop the user asked for is no failure to report. count looks once, so it has to follow the
  // wait for the returned text, by which time the page has dealt with the rejection.
  expect(await alert.count()).toBe(0)
  await button('Send message').waitFor()
})

test('what was written up to the last moment and not sent is there again after a quit', async () => {
  const home = await makeHome()
  const bus = await startSessionBus()
  await startKeyStore(bus)
  // Both windows get the same home and bus, so the second can find what the first one kept.
  const first = await openWorkspaceWindow(home, { bus })
  await first.page.keyboard.press('Control+j')
  const composer = findComposer(first.page)
  await pastePicture(composer.field)
  await composer.attached.getByText('Pasted image.png').waitFor()
  await composer.write('Ask Tomas about the quay')
  // Nothing is awaited between the last key and the quit, so words that are saved only after a
  // pause would be lost here.
  await first.quit()

  const { page, invoke } = await openWindow(home, { bus })
  // Waits until the page is there, as a shortcut pressed earlier could go unheard.
  await page.getByRole('link', { name: 'Memory' }).waitFor()
  await page.keyboard.press('Control+j')
  const { field, attached, button } = findComposer(page)
  await expect.poll(() => field.inputValue()).toBe('Ask Tomas about the quay')
  await attached.getByText('Pasted image.png').waitFor()
  await button('Remove Pasted image.png').click()
  await field.fill('')
  // Emptying the field must empty what is kept as well, or the old words would return at the next
  // start. The null asks for the text that belongs to no conversation yet. It is polled because
  // saving may come after the change.
  await expect
    .poll(() => invoke('conversation.unsent.read', { conversationId: null }))
    .toEqual({ text: '', contexts: [] })
})

test('what the user says is written behind what they wrote', async () => {
  const programs = await makeTranscriptionPrograms()
  await programs.order({ heard: [['the harbor', 0, 900]] })
  const model = await readFile(programs.model)
  // The first dictation has to fail on the damaged model. Its content is put back further down
  // while the window stays open, so the page must recover without a restart.
  await writeFile(programs.model, 'Damaged')
  const { page } = await openWorkspaceWindow(await makeHome(), { transcription: programs.root })
  await page.keyboard.press('Control+j')
  const { field, button, alert, write } = findComposer(page)
  await write('About')
  await button('Dictate message').click()
  await alert.getByText('Local speech recognition is unavailable.').waitFor()

  await writeFile(programs.model, model)
  await button('Dictate message').click()
  await page.getByRole('status').getByText('Recording').waitFor()
  await page.keyboard.press('Escape')
  // Runs in the page and asks for the microphone itself. A refusal gives its name; if sound is
  // granted, the tracks are stopped at once, so the attempt leaves no recording behind and the
  // poll can try again.
  const listen = () =>
    navigator.mediaDevices.getUserMedia({ audio: true }).then(
      (sound) => sound.getTracks().map((track) => track.stop()),
      (refusal) => refusal.name,
    )
  // Once Escape has ended the dictation, the page must no longer be allowed to listen.
  await expect.poll(() => page.evaluate(listen)).toBe('NotAllowedError')

  await button('Dictate message').click()
  // Lets a second of sound gather before the dictation is finished.
  await page.getByText('0:01').waitFor()
  await button('Finish dictation').click()
  // The failed and the abandoned dictation have left nothing in the field, and a space parts the
  // spoken words from the written ones.
  await expect.poll(() => field.inputValue()).toBe('About the harbor')
})

test('a message that takes the place of a long answer is in sight', async () => {
  const agents = await startAgents()
  agents.when('report', async (model) => {
    await model.say('The quay is leased for ten years.\n\n'.repeat(80))
    // A promise that never settles keeps the answer running, so the next message has to queue
    // instead of starting a run.
    await new Promise(() => {})
  })
  const bus = await startSessionBus()
  await startKeyStore(bus)
  const { page } = await openWorkspaceWindow(await makeHome(), { agents, bus })
  const { queue, write } = findComposer(page)
  await page.keyboard.press('Control+j')
  await write('Write the report.')
  await page.keyboard.press('Enter')
  await page.getByText('The quay is leased').first().waitFor()
  await page.getByRole('log').hover()
  // Far more than the answer is high, so the view stands at its beginning, away from where the new
  // message will appear.
  await page.mouse.wheel(0, -100_000)
  await write('Shorter, please.')
  await page.keyboard.press('Enter')
  await queue.getByText('Shorter, please.').waitFor()
  await queue.getByRole('button', { name: 'Guide now' }).click()
  const message = page.getByRole('log').getByText('Shorter, please.').first()
  // Below 80 paragraphs the message lies far down unless the page scrolls to it. While it has no
  // box, y is undefined, the comparison fails and the poll tries again.
  await expect.poll(async () => (await message.boundingBox())?.y).toBeLessThan(800)
})

test('what is typed while the assistant asks is the answer', async () => {
  const agents = await startAgents()
  agents.when('quay', async (model) => {
    const questions = [{ id: 'signer', question: 'Who signs it?' }]
    // The agent waits here for the answer, which comes back under the id of its question. The
    // closing sentence can name Clara only if her name arrived as that answer and not as a message
    // of its own.
    const { signer } = await model.ask(questions)
    return `I send it to ${signer}.`
  })
  const bus = await startSessionBus()
  await startKeyStore(bus)
  const { page, invoke } = await openWorkspaceWindow(await makeHome(), { agents, bus })
  const { write } = findComposer(page)
  await page.keyboard.press('Control+j')
  // The conversation goes on with the AI with which it began, and only this one asks.
  await invoke('runtime.start', { prompt: 'Hello', runProfile: defaultRunProfile('openai') })
  await page.getByText('Hello', { exact: true }).first().click()
  await page.getByText(/^ChatGPT · /).waitFor()
  await write('Lease the quay.')
  await page.keyboard.press('Enter')
  await page.getByText('Answer the question above · Enter queues').waitFor()
  const answer = page.getByRole('textbox', { name: 'Who signs it?' })
  // The test never clicks this field. The page has to move the focus there, as the keys that
  // follow go to whatever holds it.
  await expect.poll(() => answer.evaluate((field) => field.matches(':focus'))).toBe(true)
  await page.keyboard.type('Clara')
  await page.keyboard.press('Enter')
  await page.getByText('I send it to Clara.').waitFor()
})

test('messages wait for their turn, take the place of an answer or go on after it was stopped', async () => {
  const agents = await startAgents()
  agents.when('long', async (model) => {
    await model.say('Let me think.')
    // An answer from this script never ends by itself, so the queue moves only when the test
    // guides, stops or runs it.
    await new Promise(() => {})
  })
  const bus = await startSessionBus()
  await startKeyStore(bus)
  const { page, invoke, reload } = await openWorkspaceWindow(await makeHome(), { agents, bus })
  await invoke('settings.update', { conversationDefaultProfile: defaultRunProfile('openai') })
  // Loads the page anew, so that it starts with the profile just stored as the default.
  await reload()
  await page.getByRole('link', { name: 'Memory' }).waitFor()
  await page.keyboard.press('Control+j')
  const { field, button, queue, write } = findComposer(page)
  const log = page.getByRole('log')

  await write('A long story')
  // The second press must neither stop the answer nor queue anything.
  await button('Send message').dblclick()
  await button('Queue message').waitFor()
  for (const text of ['A long wait', 'Second', 'Third']) {
    await write(text)
    await page.keyboard.press('Enter')
    // Waiting for the empty field and the button keeps one text from running into the next, and
    // puts the three into the queue in the order of the list.
    await expect.poll(() => field.inputValue()).toBe('')
    await button('Queue message').waitFor()
  }
  await queue.getByRole('button', { name: '+1 queued' }).click()
  await queue.getByRole('button', { name: 'Remove queued message' }).last().click()
  // Only when 'Third' is gone is 'Second' the last one, which the next line goes on to edit.
  await queue.getByText('Third').waitFor({ state: 'detached' })
  await queue.getByRole('button', { name: 'Edit queued message' }).last().click()
  await page.keyboard.type(' try')
  await page.keyboard.press('Enter')
  await queue.getByText('Second try').waitFor()

  // What goes while it is edited goes as it was, and the new words stay.
  await queue.getByRole('button', { name: 'Edit queued message' }).first().click()
  await page.keyboard.type(' for the ferry')
  const { runs } = await invoke('runtime.activeRuns', {})
  const { conversationId } = runs[0]!
  const { turns } = await invoke('runtime.queue.list', { conversationId })
  // Sent past the page, so that the message goes while it is still open for editing. The first
  // turn is 'A long wait', without the words just typed.
  await invoke('runtime.queue.guide', { turnId: turns[0]!.id })
  await log.getByText('A long wait').waitFor()
  await expect.poll(() => field.inputValue()).toBe('A long wait for the ferry')
  // Types nothing, and is here to put the focus into the field.
  await write('')
  await log.getByText('Drafting response…').waitFor()
  await button('Stop response').click()
  // The stopped answer has left 'Second try' waiting, and this button sets the queue going again.
  await queue.getByRole('button', { name: 'Run next' }).click()
  await log.getByText('Second try').first().waitFor()
  await queue.waitFor({ state: 'detached' })
  await button('Send message').waitFor()
  // The three are 'A long story', 'A long wait' and 'Second try'. A fourth would mean that the
  // double click sent twice or that the removed 'Third' went out after all.
  expect(await log.getByRole('heading', { name: 'You' }).count()).toBe(3)
})
