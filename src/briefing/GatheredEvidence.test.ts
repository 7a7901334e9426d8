/*
 * Checks when `GatheredEvidence` answers with what it already holds and when it collects anew,
 * using a real collector over a small in-memory workspace and a clock that the test moves. One
 * gathering is repeated just inside the time limit and must give the same object. A series of
 * changed requests follows, whose order matters because each result becomes the one that the next
 * is compared with.
 */
import { expect, test } from 'vitest'
import { openMemory } from '../../test/support/openMemory.ts'
import { TestClock } from '../../test/support/TestClock.ts'
import { BriefingEvidenceCollector } from './evidence/BriefingEvidenceCollector.ts'
import { GatheredEvidence } from './GatheredEvidence.ts'
import { ResearchCache } from './storage/ResearchCache.ts'

test('an attempt gathers its evidence once, until that is old or something else is asked', async () => {
  const clock = new TestClock('2030-05-01T08:00:00Z')
  const { memory, root } = await openMemory({ 'People/Mara Lind.md': 'Leads research.' })
  const evidence = new BriefingEvidenceCollector({
    memory,
    clock,
    research: new ResearchCache(root),
    tasks: () => undefined,
    readPage: async () => null,
  })
  const gathered = new GatheredEvidence({ evidence, clock })
  const request = {
    localDate: '2030-05-01',
    timezone: 'UTC',
    rebuild: false,
    signal: new AbortController().signal,
    attempt: { occurrenceId: 'run' },
  }
  let last = await gathered.gather(request)
  expect(last.bundle.context).toContain('Mara Lind')
  // The limit is 900,000 ms and has to be undercut: at 899,000 the evidence is still reused, and
  // the further 1,000 slept below reaches the limit exactly, which is already too old.
  clock.sleep(899_000)
  expect(await gathered.gather(request)).toBe(last)

  const others = {
    'after 15 minutes': request,
    'to prepare all afresh': { ...request, rebuild: true },
    'for another attempt': { ...request, attempt: { occurrenceId: 'run' } },
    // Meanwhile the proofs of the first attempt's evidence are gone.
    'for the first attempt again': request,
    'in another time zone': { ...request, timezone: 'Asia/Tokyo' },
    'with another signal': { ...request, signal: new AbortController().signal },
  }
  clock.sleep(1000)
  for (const [when, other] of Object.entries(others)) {
    const next = await gathered.gather(other)
    expect(next, when).not.toBe(last)
    for (const item of next.bundle.evidence) expect(await next.resolve(item)).toEqual(item)
    last = next
  }
})
