/*
 * Runs the decision store on a workspace folder that is opened anew for each test, with a clock
 * that moves only when the test advances it. A recommendation is built, recorded, answered with
 * the copy read back from the store, and then looked at again through pending() or query(). The
 * cases follow a reminder up to its day, equal recommendations that share one answer, and a
 * decisions file that can no longer be parsed.
 */
import { readdir, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { makeDecision } from '../../../test/support/makeDecision.ts'
import { openMemory } from '../../../test/support/openMemory.ts'
import { TestClock } from '../../../test/support/TestClock.ts'
import { localDateContext } from '../../shared/localDateContext.ts'
import { MaintenanceDecisionStore } from './MaintenanceDecisionStore.ts'

const day = 24 * 60 * 60 * 1000

async function openDecisions() {
  const { memory, root } = await openMemory({
    'Notes/Harbor.md': '---\nid: harbor\n---\n\n# Harbor\n',
    'Notes/Quay.md': '---\nid: quay\n---\n\n# Quay\n',
  })
  // Evening in New York, where tomorrow has the date that it is in Europe already.
  const clock = new TestClock('2030-05-02T01:00:00Z')
  // Worked out from the clock at each call, so advancing the clock also moves the user's date.
  const today = () => localDateContext(clock.now(), 'America/New_York').localDate
  const store = new MaintenanceDecisionStore({ workspace: root, clock, today })
  const make = (id: string, changes = {}) =>
    makeDecision({ memory, workspaceId: 'harbor' }, id, changes)
  return { store, clock, make, file: join(root, '.tav/maintenance/decisions.json') }
}

test('the user is reminded on the day that was chosen', async () => {
  const { store, clock, make } = await openDecisions()
  await store.recordBatch([await make('harbor')])
  const decision = await store.get('decision-harbor')
  const remindOn = (deferUntil: string) =>
    store.resolve(decision, { disposition: 'deferred', deferUntil, userRationale: 'After lunch' })
  // It is 21:00 on 1 May in New York, so 1 May is still today and is refused, while 2 May is
  // accepted although UTC has that date already.
  await expect(remindOn('2030-05-01')).rejects.toThrow('Choose a future reminder date')
  await remindOn('2030-05-02')
  expect(await store.pending()).toEqual([])

  // Six hours later it is 03:00 on 2 May in New York, so the reminder is due. The pending() call
  // below reopens it by itself.
  await clock.advance(day / 4)
  const [reminder, ...others] = await store.pending()
  expect(others).toEqual([])
  expect(reminder).toMatchObject({ title: 'Close harbor', supersedesDecisionId: 'decision-harbor' })
  // An empty list of dispositions asks for all. The deferred original shows up as superseded
  // beside its new copy.
  const handled = await store.query({ dispositions: [], text: '', cursor: null, limit: 25 })
  expect(handled.items.map(({ disposition }) => disposition).sort()).toEqual([
    'pending',
    'superseded',
  ])
  // Only the reopened copy loses the answer; the original keeps the user's note.
  expect(await store.get('decision-harbor')).toMatchObject({ userRationale: 'After lunch' })
})

test('an answer holds for all that says the same, until its evidence changes', async () => {
  const { store, clock, make } = await openDecisions()
  const monthly = { decisionId: 'other', ruleId: 'routine.memory-review-monthly.judgment' }
  expect(await store.recordBatch([await make('harbor'), await make('quay')])).toHaveLength(2)
  // Another id and another rule do not make it a new recommendation, neither while the first one
  // waits nor, further down, once it is answered.
  expect(await store.recordBatch([await make('harbor', monthly)])).toEqual([])
  const decision = await store.get('decision-harbor')
  await store.resolve(decision, { disposition: 'leave-as-is' })
  // This copy was read before the answer, so its revision no longer fits the stored one.
  await expect(store.resolve(decision, { disposition: 'leave-as-is' })).rejects.toThrow('changed')
  expect(await store.recordBatch([await make('harbor', monthly)])).toEqual([])
  expect((await store.pending()).map(({ title }) => title)).toEqual(['Close quay'])

  // Only harbor's finding gets other evidence. The empty map of rule versions leaves the stored
  // versions in force.
  const current = {
    currentEvidence: new Map([[decision.findingFingerprint, ['b'.repeat(64)]]]),
    currentRuleVersions: new Map(),
    now: clock.now().toISOString(),
  }
  expect(await store.reopenChanged(current)).toBe(1)
  const reopened = (await store.pending()).find(({ title }) => title === 'Close harbor')!
  await store.resolve(reopened, { disposition: 'leave-as-is' })
  // The reopened copy took over the new evidence, so the same evidence does not reopen it a second
  // time.
  expect(await store.reopenChanged(current)).toBe(0)
})

test('after damage there are new recommendations, and the damaged file is kept', async () => {
  const { store, make, file } = await openDecisions()
  await store.recordBatch([await make('harbor')])
  // JSON that breaks off in the middle: reading gives an empty list instead of failing, and the
  // next batch starts a new file.
  await writeFile(file, '[{"decisionId":')
  expect(await store.pending()).toEqual([])
  await store.recordBatch([await make('quay')])
  expect(await store.pending()).toMatchObject([{ title: 'Close quay' }])
  // The exact list also shows that nothing else is left in the folder.
  expect(await readdir(dirname(file))).toEqual([
    'decisions.json',
    expect.stringMatching(/^decisions\.json\.corrupt-/),
  ])
})
