/*
 * Feeds a workspace window with prepared conversations through an `AnswerTable`, so that the tests
 * decide when a read is answered and which events arrive. The first test holds the reading
 * position while earlier turns load, an answer streams in and the page is left and reopened. The
 * second opens conversations faster than they are answered and then changes the workspace. Both
 * steer the reads by replacing `beforeRead`, whose promise delays the answer.
 */
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { AnsweredConversations, makeLongRun } from './support/AnsweredConversations.ts'
import { AnswerTable } from './support/AnswerTable.ts'
import { makeRun } from './support/conversations.ts'
import { identity, makeHome } from './support/makeHome.ts'
import { openWorkspaceWindow } from './support/openWindow.ts'

/**
 * The sentence has 64 characters, so eight of them make 512. Each run holds this twice, which
 * makes its turn tall enough to scroll through.
 */
const paragraph = 'The quay is leased for ten years, and the depot for six months. '.repeat(8)

test('whoever reads further up stays there, whatever goes on', async () => {
  const conversations = new AnsweredConversations()
  const runs = Array.from({ length: 100 }, (_, number) =>
    makeLongRun(`run ${number}`, `${paragraph}\n\n${paragraph}`, 97, number),
  )
  conversations.add('Harbor', runs)
  const table = new AnswerTable(conversations.answers)
  const { page } = await openWorkspaceWindow(await makeHome(), { table })
  await page.getByRole('button', { name: 'Read Harbor' }).click()
  await page.getByText('What about run 99?').waitFor()

  // One object serves for all 5,000 fragments; with the question, the final text and the
  // completion the stream has 5,003 events.
  const fragment = { type: 'assistant' as const, text: 'word ', partial: true }
  const stream = makeRun('live', [
    { type: 'user', text: 'Go on.' },
    ...Array.from({ length: 5000 }, () => fragment),
    { type: 'assistant', text: 'All is settled.', partial: false },
    { type: 'completed', sessionId: null },
  ])
  // The promise is kept and not awaited yet, so that all the scrolling below happens while events
  // may still arrive.
  const streamed = table.sendAll(
    'runtime.event',
    stream.map((event) => ({ event, conversationId: 'Harbor' })),
    500,
  )
  await page.getByText('Drafting response…').waitFor()

  const scroller = page.getByRole('log').locator('..')
  /** The first turn that the user sees, and where it stands. */
  const place = () =>
    scroller.evaluate(async (element) => {
      // A frame callback runs before the layout of its frame, and the timeout set in it runs
      // later. Measuring at once could catch a place that is about to be corrected.
      await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))
      const { top } = element.getBoundingClientRect()
      const turns = [...element.querySelectorAll<HTMLElement>('[data-conversation-run-id]')]
      // A turn counts as seen while its lower edge is below the scroller's top. With the top at
      // 100 and a turn from 40 to 300, the offset is -60.
      const first = turns.find((turn) => turn.getBoundingClientRect().bottom > top)!
      const offset = Math.round(first.getBoundingClientRect().top - top)
      return { turn: first.dataset.conversationRunId, offset }
    })
  const turns = page.getByRole('article', { name: 'Conversation turn' })
  const scrolled = () => scroller.evaluate(({ scrollTop }) => scrollTop)
  /** Reads on from the very top, where the user is until the answer comes. */
  const readUp = async (count: number) => {
    // A promise runs its function at once, so `answer` is already the resolver when it is called
    // below; the empty function only gives it a value to begin with.
    let answer = () => {}
    const isAnswered = new Promise<void>((resolve) => {
      answer = resolve
    })
    // This must be set before the wheel turns, since reaching the top starts the read that is to
    // be held back.
    conversations.beforeRead = () => isAnswered
    await page.mouse.wheel(0, -100_000)
    await page.getByText('Loading earlier messages…').waitFor()
    await expect.poll(scrolled).toBeLessThan(2)
    // The place is taken while the read is still held. The comparison after it uses precision -1,
    // which accepts a difference below 5 pixels: -58 would pass for -60, and -66 would not.
    const { turn, offset } = await place()
    answer()
    await expect.poll(() => turns.count()).toBe(count)
    // A pixel is nothing to the eye, and helps the browser to keep the place.
    expect(await place()).toEqual({ turn, offset: expect.closeTo(offset, -1) })
    return turn
  }

  // Of the runs 0 to 99 the last twenty are shown, 80 to 99, and the live one makes 21. That is
  // why `run 80` is at the top in the first call, and why each further read adds 20.
  await expect.poll(() => turns.count()).toBe(21)
  // The wheel acts on whatever is under the mouse, so the mouse has to be over the scroller first.
  await scroller.hover()
  expect(await readUp(41)).toBe('run 80')
  await readUp(61)
  conversations.beforeRead = () => wait(500)
  // The exact sum is expected below, so the poll ends only when the whole wheel movement has been
  // carried out.
  const further = (await scrolled()) + 3000
  await page.mouse.wheel(0, 3000)
  await expect.poll(scrolled).toBe(further)
  const reading = await place()

  // The answer ends, and the conversation is read again: also whenever the user comes back.
  await streamed
  // The stored conversation gets the run that was streamed, so that reading it again brings the
  // same turn and not one less.
  conversations.append('Harbor', stream)
  // Nothing signals that a place has not moved. The wait is longer than the 500 ms that a read
  // takes now, so a shift caused by its answer would show.
  await wait(1500)
  expect(await place()).toEqual(reading)
  await page.evaluate(() => window.dispatchEvent(new Event('focus')))
  await wait(1200)
  expect(await place()).toEqual(reading)
  await page.getByRole('link', { name: 'Memory', exact: true }).click()
  await page.getByRole('button', { name: 'Ask Tavrin' }).click()
  // The page is built up again here, so the place is polled first; the check after the wait
  // catches a shift that comes later.
  await expect.poll(place).toEqual(reading)
  await wait(1200)
  expect(await place()).toEqual(reading)

  await scroller.hover()
  await page.mouse.wheel(0, 1_000_000)
  await page.getByText('All is settled.').waitFor()

  // A whole answer is read from its beginning, however long it is.
  const report = makeRun('report', [
    { type: 'user', text: 'Write it all down.' },
    {
      type: 'assistant',
      partial: false,
      text: `The report\n\n${`${paragraph}\n\n`.repeat(700)}That is all.`,
    },
    { type: 'completed', sessionId: null },
  ])
  // The text of this report is long: 700 times 514 characters, which makes 359,800 without its
  // first and last words.
  for (const event of report) table.send('runtime.event', { event, conversationId: 'Harbor' })
  const beginning = page.getByText('The report')
  // Until the text is there, `boundingBox` gives null and the comparison fails, which makes the
  // poll try again. The two limits together say that the beginning stands near the top and has not
  // been scrolled past.
  await expect.poll(async () => (await beginning.boundingBox())?.y).toBeLessThan(200)
  expect((await beginning.boundingBox())!.y).toBeGreaterThan(80)
  // A model that finds no end must not hold the window: more of it comes when it is wanted.
  await page.getByRole('button', { name: 'Show more' }).click()
  // What is out of sight is drawn when there is time, or when the user comes there.
  await expect
    .poll(async () => {
      // The wheel is turned again in each try, because the end moves further down while more of
      // the text is drawn.
      await page.mouse.wheel(0, 1_000_000)
      return page.getByText('That is all.').count()
    })
    .toBe(1)
})

test('of conversations opened in a hurry the last one shows, and another workspace begins anew', async () => {
  const home = await makeHome()
  const conversations = new AnsweredConversations()
  const answer = (text: string) => [makeLongRun(`${text} run`, `${text} is settled.`, 1)]
  const archivedAt = '2030-05-01T08:00:00Z'
  const late = Array.from({ length: 50 }, (_, number) =>
    makeLongRun(`late ${number}`, `${paragraph} Item ${number}.`, 1, number),
  )
  conversations.add('Slow', answer('Slow'))
  // The match is in the eighth of fifty runs, far above the end, so showing the conversation from
  // its end would not be enough.
  conversations.add('Long', late, {
    searchMatch: {
      field: 'message',
      excerpt: 'Item 7.',
      target: { runId: 'late 7', sequence: 2 },
    },
  })
  conversations.add('Old', answer('Old'), { archivedAt })
  conversations.add('Imported', answer('Imported'))
  conversations.add('Gone', answer('Gone'))
  conversations.lose('Gone')
  // `Slow` is answered after 1500 ms and the others after 300 ms, so its answer comes after that
  // of the conversation opened next.
  conversations.beforeRead = (conversationId) => wait(conversationId === 'Slow' ? 1500 : 300)
  const table = new AnswerTable(conversations.answers)
  const { page, invoke } = await openWorkspaceWindow(home, { table })
  const open = (name: string) => page.getByRole('button', { name: `Read ${name}` }).click()
  // The result has to be listed before Enter is pressed, or there would be nothing to choose.
  const find = async (text: string) => {
    await page.keyboard.press('Control+k')
    await page.keyboard.type(text)
    await page
      .getByRole('dialog')
      .getByRole('button', { name: /Conversation/ })
      .waitFor()
    await page.keyboard.press('Enter')
  }
  const title = (name: string) => page.getByRole('heading', { name, level: 1 })
  const match = page.locator('[data-conversation-search-match]')

  await open('Slow')
  await find('Item 7')
  await match.getByText('Item 7.').waitFor()
  await title('Long').waitFor()
  await expect
    .poll(() => match.evaluate((element) => element.getBoundingClientRect().top))
    .toBeLessThan(200)

  await open('Slow')
  await find('Old')
  await page.getByText('Old is settled.').waitFor()
  await page.getByRole('group', { name: 'Conversation view' }).getByText('Archive').waitFor()

  await page.getByRole('button', { name: 'Back to active' }).click()
  await open('Slow')
  // The import leads here by the path alone.
  await page.evaluate(() => {
    // `pushState` changes the address without any event, so `popstate` is dispatched by hand.
    history.pushState(null, '', '/conversations?conversation=Imported')
    dispatchEvent(new PopStateEvent('popstate'))
  })
  await page.getByText('Imported is settled.').waitFor()

  await open('Slow')
  await open('Gone')
  await page.getByText('Conversation not found').waitFor()
  // By the end of this wait the answer for `Slow`, requested before `Gone`, is due. The message
  // must still stand, and `Slow` itself must still open afterwards.
  await wait(1500)
  await page.getByText('Conversation not found').waitFor()
  await open('Slow')
  await page.getByText('Slow is settled.').waitFor()

  // The unsent text is typed before the workspace changes. A new conversation begins there, but
  // the text is expected to be in the field still.
  await page.getByPlaceholder('Ask Tavrin anything').fill('Is the quay')
  await invoke('workspace.create', { path: join(home, 'Depot'), personalization: identity })
  await page.getByRole('heading', { name: /^Connect your/ }).waitFor()
  await page.keyboard.press('Control+j')
  await title('New conversation').waitFor()
  expect(await page.getByPlaceholder('Ask Tavrin anything').inputValue()).toBe('Is the quay')
})
