/*
 * Exercises the arbiter through its public methods, with a fake connection that only reports how
 * many runs it bears. The cases cover who gets a place, how less urgent work is asked to yield,
 * waiting under a signal, and suspension. Each test builds its own arbiter, since held places are
 * its state.
 */
import { describe, expect, test, vi } from 'vitest'
import { defaultRunProfile } from '../../shared/records/runProfiles.ts'
import type { RuntimeConnection } from '../ProviderRuntime.ts'
import { AiCapacityArbiter, type CapacityLease, type CapacityPurpose } from './AiCapacityArbiter.ts'

const profile = defaultRunProfile('openai')

/**
 * The provider id doubles as connection id, so profiles of two providers draw on separate places.
 */
function makeArbiter(maxConcurrentRuns = 4) {
  const runtime = { inspectCapabilities: async () => ({ maxConcurrentRuns }) }
  const connection = ({ providerId }: { providerId: string }) =>
    ({ connectionId: providerId, runtime }) as unknown as RuntimeConnection
  return new AiCapacityArbiter({ connection })
}

async function hold(arbiter: AiCapacityArbiter, purposes: CapacityPurpose[]) {
  const leases: CapacityLease[] = []
  for (const purpose of purposes) {
    const lease = await arbiter.acquireRunCapacity(purpose, profile)
    // A refused setup lease fails here, so that a later null can't be mistaken for the result
    // under test.
    if (!lease) throw new Error(`There is no place for ${purpose}.`)
    leases.push(lease)
  }
  return leases
}

const talk = 'interactive'
const routine = 'scheduled-routine'

// The capacity of 9 is cut to the arbiter's limit of 4, so a fifth conversation is refused. For
// background work one place less counts, but at least one: with 4, three conversations already
// shut a routine out.
test.each<[number, CapacityPurpose[], CapacityPurpose, boolean]>([
  [4, [talk, talk, talk], talk, true],
  [4, [talk, talk, talk, talk], talk, false],
  [9, [talk, talk, talk, talk], talk, false],
  // The last place stays free for the user.
  [4, [talk, talk], routine, true],
  [4, [talk, talk, talk], routine, false],
  [1, [], routine, true],
  [1, [talk], routine, false],
  [4, [routine], routine, false],
  [4, [routine], 'setup-source', true],
  [4, ['setup-source', 'setup-source'], 'setup-source', false],
  [4, [routine], 'manual-maintenance', true],
  // A second run at the side of a routine.
  [4, [routine], 'briefing-meeting', true],
  [4, ['manual-maintenance'], 'routine-review', true],
  [4, [talk], 'briefing-meeting', false],
  [4, [routine, 'routine-review'], 'briefing-meeting', false],
  [2, [routine], 'briefing-meeting', false],
])('of %i places %j leave one for %s: %s', async (capacity, held, purpose, isFree) => {
  const arbiter = makeArbiter(capacity)
  await hold(arbiter, held)
  const lease = await arbiter.acquireRunCapacity(purpose, profile)
  expect(lease !== null).toBe(isFree)
  // Whatever is held on one connection, another still has room.
  expect(await arbiter.acquireRunCapacity(talk, defaultRunProfile('anthropic'))).not.toBeNull()
})

test('a place is free again once, however often it is released', async () => {
  const arbiter = makeArbiter(2)
  const [first] = await hold(arbiter, [talk, talk])
  first!.release()
  // If the second release freed another place, one of two would still be open after the next hold,
  // and the last request would succeed.
  first!.release()
  await hold(arbiter, [talk])
  expect(await arbiter.acquireRunCapacity(talk, profile)).toBeNull()
})

describe('when all places are taken', () => {
  test('the newest of the less urgent work makes room, and its successors wait', async () => {
    const arbiter = makeArbiter(2)
    const asked: string[] = []
    const library = (name: string) => {
      const lease = arbiter.acquireRunCapacity('library-analysis', profile, {
        onWanted: async () => {
          // The callback needs the lease that the same call returns, so it awaits the promise
          // before releasing.
          asked.push(name)
          ;(await lease)?.release()
        },
      })
      return lease
    }
    await library('first')
    await library('second')
    // Not awaited on purpose: the conversation must still be in line, or already have the place,
    // when "third" asks. "third" is as bulk as the holders, so it can ask nobody to yield and gets
    // null.
    const user = arbiter.acquireRunCapacity(talk, profile)
    expect(await library('third')).toBeNull()
    expect(await user).not.toBeNull()
    expect(asked).toEqual(['second'])
  })

  test('nobody is asked in vain', async () => {
    const arbiter = makeArbiter()
    const onWanted = vi.fn()
    await arbiter.acquireRunCapacity('library-analysis', profile, { onWanted })
    await hold(arbiter, [routine])
    // Even without the library run, one routine would still bar the second, so stopping it would
    // gain nothing.
    expect(await arbiter.acquireRunCapacity(routine, profile)).toBeNull()
    await hold(arbiter, [talk, talk])
    // All four places are now taken, but work of equal urgency is not asked to yield.
    expect(await arbiter.acquireRunCapacity('library-analysis', profile)).toBeNull()
    expect(onWanted).not.toHaveBeenCalled()
  })

  test('one can wait for a place, for as long as one likes', async () => {
    const arbiter = makeArbiter(1)
    const [lease] = await hold(arbiter, [talk])
    const stop = new AbortController()
    const wait = { signal: stop.signal }
    const waiting = arbiter.acquireRunCapacity('source-read', profile, wait)
    // The timer fires only after the request has begun to wait. The place then goes to the first
    // reader, which keeps it, so the second can end only through the abort.
    setTimeout(() => lease!.release())
    expect(await waiting).not.toBeNull()
    const givenUp = arbiter.acquireRunCapacity('source-read', profile, wait)
    setTimeout(() => stop.abort())
    expect(await givenUp).toBeNull()
  })
})

test('while work is suspended nothing begins, and what can end does', async () => {
  const arbiter = makeArbiter()
  const [conversation] = await hold(arbiter, [talk])
  // `library` is read when the callback runs, by which time the lease has been assigned.
  const onWanted = vi.fn(() => library?.release())
  const library = await arbiter.acquireRunCapacity('library-analysis', profile, { onWanted })
  const resume = arbiter.suspend()
  // Two of four places are free, so the suspension alone causes this refusal.
  expect(await arbiter.acquireRunCapacity(talk, profile)).toBeNull()
  // Beside a conversation, stopping would not help.
  expect(await arbiter.waitForIdle(AbortSignal.timeout(20))).toBe(false)
  expect(onWanted).not.toHaveBeenCalled()

  conversation!.release()
  // With the conversation gone, each remaining holder can be asked; the library run releases at
  // once and the wait ends without a time limit.
  expect(await arbiter.waitForIdle(new AbortController().signal)).toBe(true)
  expect(onWanted).toHaveBeenCalledOnce()
  resume()
  await hold(arbiter, [talk])
})
