/*
 * Runs the admission together with the decision store and a scheduler, while a script takes the
 * place of the review's execution. A test edits documents, starts the scheduler and moves the
 * clock until the expected number of rechecks has ended. The script judges each target document as
 * the test decides and settles the recheck in the store. What is then looked at is which documents
 * each recheck had and what became of their recommendations.
 */
import { expect, test, vi } from 'vitest'
import { makeDecision } from '../../../test/support/makeDecision.ts'
import { openMemory } from '../../../test/support/openMemory.ts'
import { openScheduler } from '../../../test/support/openScheduler.ts'
import type { ReviewedJudgment } from '../../routines/memory/reviews/ReviewDecisions.ts'
import type { RecommendationChecks } from '../../routines/scheduler/SchedulerNeeds.ts'
import type { MemoryReviewJudgment } from '../../shared/records/memoryReviews.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import { MaintenanceDecisionStore } from './MaintenanceDecisionStore.ts'
import { MaintenanceRefreshAdmission } from './MaintenanceRefreshAdmission.ts'
import { settleRecheck } from './settleRecheck.ts'

const workspaceId = 'workspace-1'
const halfMinute = 30_000
const note = (id: string) => `---\nid: ${id}\nstatus: active\n---\n\n# ${id}\n`

/** Recommendations to close these documents, and a review that judges them as the test says. */
async function openRechecks(
  ids: string[],
  judge: (id: string) => MemoryReviewJudgment['judgment'],
) {
  const opened = await openMemory(Object.fromEntries(ids.map((id) => [`Notes/${id}.md`, note(id)])))
  const { memory, root: workspace, write } = opened
  // Assigned further down, because the admission needs the routine store that opening the
  // scheduler yields. The two arrow functions look it up when called, which must not be before
  // that assignment.
  let checks: RecommendationChecks
  const scheduling = await openScheduler({
    needs: {
      recommendations: {
        reconcile: (admit) => checks.reconcile(admit),
        current: (run) => checks.current(run),
      },
    },
  })
  const { clock, store: routines, scheduler, execution } = scheduling
  const store = new MaintenanceDecisionStore({ workspace, clock, today: () => '2030-05-01' })
  checks = new MaintenanceRefreshAdmission({
    workspaceId,
    clock,
    memory,
    routines,
    decisions: store,
  })
  const given = { memory, workspaceId }
  // Recorded before a test edits anything, so that an edit is what sets a document apart from its
  // recommendation.
  await store.recordBatch(await Promise.all(ids.map((id) => makeDecision(given, id))))

  const rechecks: RoutineOccurrence[] = []
  execution.script = async ({ occurrence: run }) => {
    // Other runs end here and are not counted as rechecks.
    if (!run.maintenanceRefresh) return undefined
    const judgments = await Promise.all(
      run.targetIds.map(async (id): Promise<ReviewedJudgment> => {
        // Read while the recheck runs, so the judgment names the revision of the edited text.
        const { path, revision } = await memory.read(id)
        return {
          targetDocumentId: id,
          targetRevision: revision,
          supportingDocumentIds: [],
          judgment: judge(id),
          rationale: 'As its text says.',
          findingFingerprint: null,
          recommendation: null,
          confidence: 'high',
          operations: [],
          readExpectations: [{ documentId: id, path, revision }],
        }
      }),
    )
    // Settled before the run is counted: once a test sees the count, the store has the outcome.
    await settleRecheck({ store, memory, clock }, run, judgments)
    rechecks.push(run)
    return undefined
  }
  const pass = () => clock.advance(halfMinute)
  return {
    store,
    memory,
    rechecks,
    pass,
    async edit(id: string, text: string) {
      await write(`Notes/${id}.md`, note(id) + text)
      // The admission finds documents through readIndexed, so the derived state has to catch up
      // with the written file first.
      await memory.rebuildDerivedState()
    },
    /** Lets the scheduler work until so many rechecks have ended. */
    async untilChecked(count: number) {
      // No sooner: it would find a part of what the test edits.
      scheduler.start()
      // Each try moves the clock by half a minute until the count fits. The count is of all
      // rechecks since opening, so a second call in a test passes 2, not 1.
      await vi.waitFor(async () => {
        await pass()
        expect(rechecks).toHaveLength(count)
      })
    },
  }
}

test('a recommendation whose memory changed is checked again, once for each state', async () => {
  const { store, memory, rechecks, edit, pass, untilChecked } = await openRechecks(
    ['harbor', 'quay', 'ferry'],
    (id) => (id === 'quay' ? 'no-evidence' : 'confirmed'),
  )
  await edit('quay', 'Opens again in June.')
  await untilChecked(1)
  expect(rechecks[0]).toMatchObject({
    routineIds: ['memory-reconcile-weekly'],
    targetIds: ['quay'],
  })
  const quay = await store.get('decision-quay')
  // A judgment without evidence settles nothing: the recommendation keeps waiting and only notes
  // how the recheck ended.
  expect(quay).toMatchObject({
    disposition: 'pending',
    lastRefresh: { outcome: 'insufficient-evidence', checkedTargets: 1, totalTargets: 1 },
  })

  // Two and a half minutes more with the same text. Its revision is noted as checked, so no second
  // recheck comes.
  for (let passes = 0; passes < 5; passes++) await pass()
  expect(rechecks).toHaveLength(1)
  // The July text is a new revision, so quay is checked again although it is still the same
  // recommendation. Harbor shares the recheck, as both belong to one review.
  await edit('quay', 'Opens again in July.')
  await edit('harbor', 'It is open.')
  await untilChecked(2)
  expect(rechecks[1]!.targetIds.sort()).toEqual(['harbor', 'quay'])
  // A confirmed document no longer needs closing, so the recommendation ends without the user,
  // with the edited revision as its evidence.
  expect(await store.get('decision-harbor')).toMatchObject({
    disposition: 'resolved-elsewhere',
    evidenceRevisions: [(await memory.read('harbor')).revision],
  })
  // Ferry was not edited, so nothing was ever reserved for it.
  expect(await store.get('decision-ferry')).not.toHaveProperty('automaticRefresh')
})

test('a recheck holds ten documents', async () => {
  const ids = Array.from({ length: 11 }, (_, index) => `note-${index}`)
  const { rechecks, edit, untilChecked } = await openRechecks(ids, () => 'confirmed')
  // All eleven are edited before the scheduler starts, so that they are found changed together and
  // have to be split into ten and one.
  for (const id of ids) await edit(id, 'More.')
  await untilChecked(2)
  const counts = rechecks.map(({ targetIds }) => targetIds.length)
  // Without a comparison function, sort() compares as text, which also puts 1 before 10.
  expect(counts.sort()).toEqual([1, 10])
})
