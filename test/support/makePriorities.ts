/*
 * Wires the priorities services over the memory of a test, with plain objects in place of the
 * sources, calendar, tasks, briefing and model. A turn goes through the handler to the refresh,
 * whose generator notes the question and then asks `model`. A test steers this by changing
 * `world`, which is read again at each call, or by replacing the functions of `model`. The clock
 * is shared, so the date of today moves with it.
 */
import { PrioritiesEvidenceCollector } from '../../src/priorities/evidence/PrioritiesEvidenceCollector.ts'
import { PictureNote } from '../../src/priorities/PictureNote.ts'
import { PrioritiesRoutineHandler } from '../../src/priorities/PrioritiesRoutineHandler.ts'
import type { PrioritiesGenerator } from '../../src/priorities/preparation/PrioritiesGenerator.ts'
import { PrioritiesRefresh } from '../../src/priorities/preparation/PrioritiesRefresh.ts'
import { prioritiesCheck } from '../../src/priorities/prioritiesCheck.ts'
import { WorkingPictureService } from '../../src/priorities/WorkingPictureService.ts'
import type { RoutineExecutionContext } from '../../src/routines/handlers/RoutineHandler.ts'
import type { BriefingDay, BriefingSnapshot } from '../../src/shared/records/briefing.ts'
import type { CalendarSnapshot } from '../../src/shared/records/calendar.ts'
import type { PictureEvidence } from '../../src/shared/records/workingPicture.ts'
import type { MemoryRepository } from '../../src/workspace/repository/MemoryRepository.ts'
import { findPriorities } from '../agents/model/prioritiesHabits.ts'
import { makeTurns } from './makeTurns.ts'
import { TestClock } from './TestClock.ts'

type Generate = PrioritiesGenerator['generate']

/** The priorities over a real memory; what they rest on, and the model, are the test's. */
export function makePriorities(memory: MemoryRepository) {
  const clock = new TestClock('2030-05-01T08:00:00Z')
  // The first ten characters of the ISO time are the date in UTC, here 2030-05-01. This agrees
  // with the time zone that the refresh is given below.
  const today = () => clock.now().toISOString().slice(0, 10)
  /** The chosen sources, and how many a page has. */
  const world = {
    sources: [] as PictureEvidence[],
    pageSize: 20,
    tasks: 'a'.repeat(64),
    briefing: null as BriefingSnapshot | null,
    calendar: { accounts: [], events: [] } as Pick<CalendarSnapshot, 'accounts' | 'events'>,
  }
  const evidence = new PrioritiesEvidenceCollector({
    sources: () => ({
      async evidencePage(offset = 0) {
        // With 45 sources and pages of 20, the offsets 0, 20 and 40 lead on to 20, 40 and null.
        // Exactly 20 sources end after one page, because 20 is not less than 20. The page size
        // must stay above zero, or the next offset would equal the current one and a caller that
        // follows it would not get on.
        const end = offset + world.pageSize
        const nextOffset = end < world.sources.length ? end : null
        return { items: world.sources.slice(offset, end), nextOffset }
      },
      resolveEvidence: async (id) => world.sources.find((item) => item.id === id) ?? null,
      fingerprint: async () => 'chosen',
    }),
    calendar: () => ({ query: async () => world.calendar as CalendarSnapshot }),
    // The list of open tasks stays empty. A test lets the tasks seem changed by giving
    // `world.tasks` another value, which alters the revision alone.
    tasks: () => ({
      today: async () => ({ open: [] }) as never,
      todayEvidenceRevision: async () => world.tasks,
    }),
    briefing: () => ({ get: async () => ({ snapshot: world.briefing }) as BriefingDay }),
    mail: () => undefined,
    today,
    history: () => [],
  })
  const note = new PictureNote({ memory, clock, today, changed() {} })
  const picture = new WorkingPictureService({ note, evidence, today })
  const questions: Parameters<Generate>[0][] = []
  const model = {
    /** Comes before each answer. */
    async think() {},
    answer: (prompt: string) => findPriorities({ prompt }),
  }
  const generate: Generate = async (question) => {
    // Noted before `think`, so a question is on the list even when the model then fails or is
    // still waiting.
    questions.push(question)
    await model.think()
    // The model sees the evidence alone, as JSON between tags; other parts of the question can
    // only be checked in `questions`. Both functions are looked up on `model` at each call, so a
    // replacement works from the next question on.
    return model.answer(`<evidence>${JSON.stringify(question.evidence)}</evidence>`) as never
  }
  const refresh = new PrioritiesRefresh({
    note,
    picture,
    evidence,
    today,
    timezone: () => 'UTC',
    generator: { generate },
  })
  const handler = new PrioritiesRoutineHandler(refresh)
  const { makeTurn } = makeTurns('working-picture', clock)
  return {
    clock,
    picture,
    evidence,
    refresh,
    world,
    model,
    questions,
    check: prioritiesCheck(picture),
    // The given execution fields replace single defaults of the turn. What earlier turns have
    // saved is still there, as all turns come from the same `makeTurns` call.
    turn: (execution?: Partial<RoutineExecutionContext>) => handler.run(makeTurn({ execution })),
  }
}
