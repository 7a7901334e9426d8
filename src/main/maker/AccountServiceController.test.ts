import { randomUUID } from 'node:crypto'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { refusal, StandInMaker } from '../../../test/support/StandInMaker.ts'
import { AccountServiceClient } from './AccountServiceClient.ts'
import { AccountServiceController, type MakerCredential } from './AccountServiceController.ts'
import { ServiceStateStore } from './ServiceStateStore.ts'
import { validateFeedbackAttachment } from './validateFeedbackAttachment.ts'

const minute = 60_000
const day = 1440 * minute
const installation = { appVersion: '1.2.0', platform: 'darwin', build: 'alpha' } as const

let folder: string
let service: StandInMaker
let credential: MakerCredential | null
let controller: AccountServiceController

beforeEach(async () => {
  // Only the date is fake. Real timers keep the network and the client's time limit working, while
  // back-off and expiry, which compare dates, follow `pass`.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.parse('2030-05-01T08:00:00Z') })
  folder = await mkdtemp(join(tmpdir(), 'service-controller-'))
  service = await StandInMaker.start()
  credential = { accountId: 'account-1', token: 'secret' }
  controller = openController()
})

afterEach(async () => {
  vi.useRealTimers()
  await service.close()
  await rm(folder, { recursive: true })
})

/**
 * Each call makes a new store on the same file, which acts as a restart: what a controller holds
 * in memory is gone, what was saved is found again.
 */
const openController = () =>
  new AccountServiceController({
    client: new AccountServiceClient(service.address),
    store: new ServiceStateStore(join(folder, 'state.json')),
    // Read through a function, so a test can swap the account or the token under a running
    // controller.
    credential: () => credential,
    installation,
  })

const pass = (milliseconds: number) => vi.setSystemTime(Date.now() + milliseconds)

/** What a delivery sends of usage events, as name and feature or count. */
async function deliveredEvents() {
  // Requests are taken away as they are read, so the next call shows only what was sent after this
  // one.
  await controller.flush()
  return service
    .takeRequests('events')
    .flatMap(({ body }) => body.events)
    .map(({ name, feature, count }) => `${name} ${feature ?? count}`)
}

describe('usage events', () => {
  test('are delivered once, a milestone only the first time', async () => {
    const viewed = { name: 'result.viewed', feature: 'briefings.daily' } as const
    const outcome = { name: 'feature.outcome', feature: 'conversations' } as const
    // The second `viewed` is dropped as a milestone already reached, while both outcomes count.
    for (const event of [viewed, outcome, viewed, outcome]) await controller.record(event)
    // The milestone must also be remembered across a restart.
    controller = openController()
    await controller.record(viewed)
    // The same name with another feature is a milestone of its own.
    await controller.record({ name: 'result.viewed', feature: 'setup' })
    expect(await deliveredEvents()).toEqual([
      'result.viewed briefings.daily',
      'feature.outcome conversations',
      'feature.outcome conversations',
      'result.viewed setup',
    ])
    // The service acknowledged the events, so they have left the queue.
    expect(await deliveredEvents()).toEqual([])
  })

  test('count an interaction at most once a minute', async () => {
    // The events come at 0, 30 and 61 seconds. The second is too close to the first; the third is
    // 61 seconds after the last one counted, so two remain.
    for (const wait of [0, 30_000, 31_000]) {
      pass(wait)
      await controller.record({ name: 'interaction' })
    }
    expect(await deliveredEvents()).toEqual(['interaction 1', 'interaction 1'])
  })

  test('go out a hundred at a time, again when the service did not take them', async () => {
    for (let i = 0; i < 101; i++) await controller.record({ name: 'feature.outcome' })
    // The service answers properly but takes nothing. That is no failure, so no waiting time
    // starts and the next pass sends the same hundred again.
    service.answer = () => ({ body: { acknowledgedIds: [] } })
    const first = await deliveredEvents()
    service.answer = (request) => service.accept(request)
    expect(first).toHaveLength(100)
    expect(await deliveredEvents()).toHaveLength(100)
    // The 101st event had to wait, because a pass sends one batch only.
    expect(await deliveredEvents()).toHaveLength(1)
  })

  test('that nobody took for a week are reported as lost', async () => {
    for (let i = 0; i < 3; i++) await controller.record({ name: 'feature.outcome' })
    // One millisecond past the week, so that the three events have expired.
    pass(7 * day + 1)
    await controller.record({ name: 'interaction' })
    // Recording the interaction already removes the old events and counts them; the delivery then
    // adds the report behind the interaction.
    expect(await deliveredEvents()).toEqual(['interaction 1', 'reporting.dropped 3'])
    expect(await deliveredEvents()).toEqual([])
  })

  test('stay with the account that they were made under', async () => {
    await controller.record({ name: 'interaction' })
    // The event still lies in the queue, but a pass for another account passes over it.
    credential = { accountId: 'account-2', token: 'other' }
    expect(await deliveredEvents()).toEqual([])
    // Ownership goes by the account, not the token, so a renewed token delivers what waited.
    credential = { accountId: 'account-1', token: 'new secret' }
    expect(await deliveredEvents()).toEqual(['interaction 1'])
  })
})

test('without a credential nothing is recorded, sent or submitted', async () => {
  credential = null
  await controller.record({ name: 'interaction' })
  // A draft belongs to no account, so it can be saved even now.
  await controller.saveDraft({ category: 'question', description: 'Anybody there?' })
  await expect(controller.submitFeedback()).rejects.toMatchObject({ code: 'service-unavailable' })
  expect(await controller.feedbackState()).toMatchObject({
    draft: { description: 'Anybody there?' },
    pending: [],
  })
  // A pass without a credential ends quietly instead of failing.
  await controller.flush()
  credential = { accountId: 'account-1', token: 'secret' }
  // The interaction was discarded when it was recorded, not kept for a later sign-in.
  expect(await deliveredEvents()).toEqual([])
})

test('waits longer after each failure, until the service answers again', async () => {
  // Clears the refused request too; otherwise the next check for an empty delivery would find it.
  const fail = async () => {
    await expect(controller.flush()).rejects.toMatchObject({ code: 'throttled' })
    service.takeRequests()
  }
  await controller.record({ name: 'interaction' })
  service.answer = () => refusal(429, 'throttled')
  await fail()
  // The wait doubles from 2 seconds and stays at 256 from the eighth failure on.
  for (const seconds of [2, 4, 8, 16, 32, 64, 128, 256, 256]) {
    // The random spread is 0.8 to 1.2 of the wait. For 2 seconds that is 1,600 to 2,400
    // milliseconds: 1,598 is always too early, and 401 more for each second reaches 2,400, which
    // is always late enough.
    pass(seconds * 799)
    expect(await deliveredEvents()).toEqual([])
    pass(seconds * 401)
    await fail()
  }
  service.answer = (request) => service.accept(request)
  pass(256 * 1200)
  expect(await deliveredEvents()).toEqual(['interaction 1'])

  await controller.record({ name: 'feature.outcome' })
  service.answer = () => refusal(429, 'throttled')
  await fail()
  service.answer = (request) => service.accept(request)
  // The success above has reset the count, so after a new failure the longest wait is 2.4 seconds
  // again, not 307.
  pass(2400)
  expect(await deliveredEvents()).toEqual(['feature.outcome 1'])
})

describe('feedback', () => {
  const draft = { category: 'problem', description: ' It hangs. ' } as const
  const empty = { category: 'problem', description: '' }
  // The content defaults to the name, so files with different names also differ in content unless
  // a test says otherwise.
  const attachment = (name: string, content: string | Buffer = name) =>
    validateFeedbackAttachment({
      name,
      mediaType: 'text/plain',
      base64: Buffer.from(content).toString('base64'),
    })
  const diagnostic = { sha256: 'a'.repeat(64), base64: 'UEsFBg==' }

  /** Waits for the delivery that a submission starts. */
  async function submit() {
    const { pending } = await controller.submitFeedback()
    // `submitFeedback` does not wait for its delivery. This call joins the pass that is still
    // running; its failure is expected in some tests.
    await controller.flush().catch(() => {})
    return pending.at(-1)!.id
  }

  test('is sent whole and leaves only its receipt', async () => {
    await controller.saveDraft(draft)
    await controller.attachReviewed(diagnostic)
    await controller.addFeedbackAttachments([attachment('notes.md')])
    const id = await submit()

    const [request] = service.takeRequests()
    const { installationId } = (await controller.announcementSession())!
    // The description is trimmed, and the markdown type replaces the `text/plain` that the helper
    // claims.
    expect(request?.body).toEqual({
      category: 'problem',
      description: 'It hangs.',
      id,
      installationId,
      appVersion: '1.2.0',
      platform: 'darwin',
      diagnostic,
      attachments: [expect.objectContaining({ name: 'notes.md', mediaType: 'text/markdown' })],
    })
    // Read through a new controller, so this is what was saved: the content is gone and the
    // receipt remains.
    expect(await openController().feedbackState()).toEqual({
      draft: empty,
      attachments: [],
      hasDiagnostic: false,
      diagnosticBytes: 0,
      pending: [{ id, status: 'submitted', reference: `TAV-${id}`, failure: null }],
    })
  })

  test('that the service refuses can be revised, once the draft is empty', async () => {
    // A conflict is a final refusal: the item is marked as failed and not sent again.
    service.answer = () => refusal(409, 'conflict')
    await controller.saveDraft(draft)
    await controller.addFeedbackAttachments([attachment('notes.md')])
    const id = await submit()
    expect((await controller.feedbackState()).pending).toEqual([
      { id, status: 'failed', reference: null, failure: 'conflict' },
    ])

    await controller.saveDraft({ category: 'question', description: 'Another thing' })
    await expect(controller.reviseFeedback(id)).rejects.toMatchObject({ code: 'conflict' })
    // Blank text counts as an empty draft and is overwritten.
    await controller.saveDraft({ category: 'question', description: ' ' })
    expect(await controller.reviseFeedback(id)).toMatchObject({
      draft: { category: 'problem', description: 'It hangs.' },
      attachments: [{ name: 'notes.md' }],
      pending: [],
    })
    // The first revision took the item out of the list, so there is nothing left to revise.
    await expect(controller.reviseFeedback(id)).rejects.toMatchObject({ code: 'invalid-request' })
  })

  test('waits while the service is away, up to ten at once', async () => {
    service.answer = () => refusal(503, 'service-unavailable')
    // The first failure starts a waiting time and the clock stands still, so the later submissions
    // just queue up.
    for (let i = 0; i < 10; i++) {
      await controller.saveDraft(draft)
      await submit()
    }
    await controller.saveDraft(draft)
    await expect(controller.submitFeedback()).rejects.toMatchObject({ code: 'throttled' })

    service.answer = (request) => service.accept(request)
    // Far beyond the 2.4 seconds that one failure can cost; a single pass then delivers all ten.
    pass(10 * minute)
    await controller.flush()
    const { pending } = await controller.feedbackState()
    expect(new Set(pending.map(({ status }) => status))).toEqual(new Set(['submitted']))
    // The draft refused as throttled was not lost, so it can be submitted now without saving it
    // again.
    expect(await submit()).toEqual(expect.any(String))
  })

  test('is not sent with a credential that was replaced meanwhile', async () => {
    service.answer = () => refusal(503, 'service-unavailable')
    for (let i = 0; i < 2; i++) {
      await controller.saveDraft(draft)
      await submit()
    }
    // The token changes while the first item is being answered. That answer still counts, but the
    // second item has to wait for a pass with the new token.
    service.answer = (request) => {
      credential = { accountId: 'account-1', token: 'new secret' }
      return service.accept(request)
    }
    pass(minute)
    service.takeRequests()
    await controller.flush()
    await controller.flush()
    const tokens = service.takeRequests().map(({ authorization }) => authorization)
    expect(tokens).toEqual(['Bearer secret', 'Bearer new secret'])
  })

  test('leaves the last hundred receipts', async () => {
    await controller.saveDraft(draft)
    const first = await submit()
    // Writes 99 more receipts straight into the file, which makes a hundred with the first.
    const store = new ServiceStateStore(join(folder, 'state.json'))
    await store.change((state) => {
      const others = Array.from({ length: 99 }, () => ({ ...state.feedback[0]!, id: randomUUID() }))
      return { ...state, feedback: [...state.feedback, ...others] }
    })
    // A new controller, so that it reads the file as just changed.
    controller = openController()
    expect((await controller.feedbackState()).pending.map(({ id }) => id)).toContain(first)
    await controller.saveDraft(draft)
    const last = await submit()
    const left = (await controller.feedbackState()).pending.map(({ id }) => id)
    expect(left).toHaveLength(100)
    expect(left).toContain(last)
    // The 101st receipt pushes out the one at the front of the list.
    expect(left).not.toContain(first)
  })

  test('needs words, and takes five different files of ten megabytes in all', async () => {
    await controller.saveDraft({ category: 'problem', description: ' \n' })
    await expect(controller.submitFeedback()).rejects.toMatchObject({ code: 'invalid-request' })
    // Nothing is attached yet and the text decodes to about 5.5 million bytes, so its own length
    // has to be the reason for the refusal, not the total.
    const tooLong = { ...diagnostic, base64: 'A'.repeat(7_340_044) }
    await expect(controller.attachReviewed(tooLong)).rejects.toMatchObject({
      code: 'invalid-request',
    })

    const large = Buffer.alloc(5_242_880)
    const files = ['1.txt', '2.txt', '3.txt', '4.txt'].map((name) => attachment(name))
    // The last file has the content of the first under another name, so it is dropped and four
    // remain.
    await controller.addFeedbackAttachments([...files, attachment('1 again.txt', '1.txt')])
    // `fill` changes the buffer only after `large.txt` was made from a copy of it, so the two
    // large files differ and are not merged as duplicates.
    for (const tooMuch of [
      [attachment('5.txt'), attachment('6.txt')],
      [attachment('large.txt', large), attachment('larger.txt', large.fill(1))],
    ]) {
      await expect(controller.addFeedbackAttachments(tooMuch)).rejects.toMatchObject({
        code: 'invalid-request',
      })
    }
    await controller.addFeedbackAttachments([attachment('large.txt', large)])
    // The files hold 20 bytes and 5,242,880 more. A diagnostic of the same large size brings the
    // sum to 10,485,780, just over ten megabytes.
    const base64 = large.toString('base64')
    await expect(controller.attachReviewed({ ...diagnostic, base64 })).rejects.toMatchObject({
      code: 'invalid-request',
    })
    const { attachments } = await controller.feedbackState()
    expect(attachments.map(({ name }) => name)).toEqual([...files.map((f) => f.name), 'large.txt'])
  })
})
