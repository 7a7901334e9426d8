/*
 * Answers two questions that are asked over and over about set-up evidence, whether some is
 * pending and which digest stands for it, from a small in-memory store where it can. Both go
 * through #ask, which builds a key from the evidence's revision and the saved progress and
 * compares it with the key of the kept answer. Collecting the evidence is the costly part, and
 * happens when no kept answer holds. A change of either the evidence or the progress changes the
 * key and so drops the old answer.
 */
import type { RoutineHistoryRange } from '../../../shared/records/routineProgress.ts'
import type { SystemClock } from '../../../shared/SystemClock.ts'
import type { SetupEvidence } from '../CaptureNeeds.ts'
import { jsonDigest } from '../staging/jsonDigest.ts'
import type { SetupEvidenceProgress } from './SetupEvidenceProgress.ts'

const holdsMs = 5 * 60_000
const mostPolls = 16
const historyMs = 90 * 24 * 3_600_000

interface Needs {
  evidence(): SetupEvidence | undefined
  progress: SetupEvidenceProgress
  clock: Pick<SystemClock, 'now'>
}

interface PollKey {
  key: string
  /** It changes with the evidence at once, so that an answer holds as long as the key does. */
  isCurrent: boolean
}

interface Poll extends PollKey {
  answer: unknown
  takenAt: number
}

/** Tells whether evidence of the set-up still waits for its tasks. Many ask, again and again. */
export class SetupEvidencePolls {
  #needs: Needs
  /** The one that was used last stands at the end. */
  #polls = new Map<string, Poll>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  async hasPending(range: RoutineHistoryRange) {
    const name = JSON.stringify([range.from, range.through])
    return this.#ask(name, range, async () => (await this.#pending(range)).length > 0)
  }

  /** Names what is pending; null without any. */
  async pendingRevision() {
    const now = this.#needs.clock.now().getTime()
    const range = {
      from: new Date(now - historyMs).toISOString(),
      through: new Date(now).toISOString(),
    }
    // The range moves with the clock, so a name made from it would hardly be met twice; the fixed
    // one lets the key alone decide.
    return this.#ask('pending', range, async () => {
      const items = await this.#pending(range)
      if (items.length === 0) return null
      return jsonDigest(items.map(({ evidence, content }) => [evidence.sourceId, content]))
    })
  }

  async #ask<Answer>(name: string, range: RoutineHistoryRange, work: () => Promise<Answer>) {
    const before = await this.#keyOf(range)
    const known = this.#polls.get(name)
    // Taking the entry out and setting it again moves it to the end of the map. If the work
    // throws, the old answer stays gone.
    this.#polls.delete(name)
    if (known && before && this.#holds(known, before)) {
      this.#polls.set(name, known)
      return known.answer as Answer
    }
    const answer = await work()
    const after = await this.#keyOf(range)
    // Evidence that changed during the work gives an answer that may belong to neither key: it is
    // returned, but not kept. The same goes for evidence without a key.
    if (before && after?.key === before.key) {
      this.#polls.set(name, { ...before, answer, takenAt: this.#needs.clock.now().getTime() })
      // A map lists its keys in order of insertion, so the first is the one unused for longest; a
      // 17th entry pushes it out.
      if (this.#polls.size > mostPolls) this.#polls.delete(this.#polls.keys().next().value!)
    }
    return answer
  }

  #holds({ key, isCurrent, takenAt }: Poll, now: PollKey) {
    const ageMs = this.#needs.clock.now().getTime() - takenAt
    // A clock that was set back makes the age negative, and the answer is taken anew. Without a
    // current revision, an answer aged 4:59 minutes holds and one aged 5:00 doesn't.
    return key === now.key && ageMs >= 0 && (isCurrent || ageMs < holdsMs)
  }

  async #keyOf(range: RoutineHistoryRange): Promise<PollKey | undefined> {
    const source = this.#needs.evidence()
    if (!source || !(await source.available())) return undefined
    const isCurrent = source.currentRevision !== undefined
    const revision = await (source.currentRevision?.(range) ?? source.revision?.(range))
    // No revision means no key, so each such question is worked out afresh.
    if (!revision) return undefined
    const progress = await this.#needs.progress.revision()
    return { key: jsonDigest([isCurrent, revision, progress]), isCurrent }
  }

  async #pending(range: RoutineHistoryRange) {
    const source = this.#needs.evidence()
    if (!source || !(await source.available())) return []
    return this.#needs.progress.pending(await source.collect(range))
  }
}
