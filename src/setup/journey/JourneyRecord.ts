import { randomUUID } from 'node:crypto'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { isSameJson } from '../../shared/isSameJson.ts'
import { type SetupJourney, setupJourneySchema } from '../../shared/records/setupJourney.ts'
import { initialSetupJourney } from '../initialSetupJourney.ts'
import type { SetupNeeds } from '../SetupNeeds.ts'

type Needs = Pick<SetupNeeds, 'workspaceId' | 'store' | 'clock' | 'changed'>

/** The journey as it is stored. Every change starts from the latest record and is announced. */
export class JourneyRecord {
  /** As last read or changed here, where all changes are made; null before. */
  latest: SetupJourney | null = null
  #needs: Needs
  /** How many changes are being stored. */
  #underWay = 0

  constructor(needs: Needs) {
    this.#needs = needs
  }

  async read(): Promise<SetupJourney> {
    const { store, workspaceId } = this.#needs
    const stored = await store.read()
    this.latest =
      stored ?? (await store.initialize(initialSetupJourney(workspaceId, randomUUID(), this.now())))
    return this.latest
  }

  /** The change may be tried first, and so must do nothing else. */
  async change(change: (journey: SetupJourney) => SetupJourney) {
    const before = this.latest ?? (await this.read())
    // Most looks at the journey change nothing, and the file needn't be read for that.
    if (this.#underWay === 0 && isSameJson(setupJourneySchema.parse(change(before)), before))
      return before
    this.#underWay += 1
    try {
      return await this.#store(change)
    } finally {
      this.#underWay -= 1
    }
  }

  now() {
    return this.#needs.clock.now().toISOString()
  }

  async #store(change: (journey: SetupJourney) => SetupJourney) {
    let isChanged = false
    const update = this.#needs.store.update((journey) => {
      const changed = setupJourneySchema.parse(change(journey))
      isChanged = !isSameJson(changed, journey)
      return isChanged ? withTimes(changed, journey, this.now()) : journey
    })
    const stored = await update.catch((error) => {
      // A change may also refuse.
      if (!(error instanceof ProductError))
        diagnostics.capture('setup.failed', error, { stage: 'storage' })
      throw error
    })
    this.latest = stored
    if (isChanged) this.#needs.changed(stored)
    return stored
  }
}

function withTimes(changed: SetupJourney, before: SetupJourney, now: string): SetupJourney {
  const known = new Map(before.jobs.map((job) => [job.jobId, job]))
  const jobs = changed.jobs.map((job) => {
    const stored = known.get(job.jobId)
    return stored && !isSameJson(job, stored) ? { ...job, updatedAt: now } : job
  })
  return { ...changed, jobs, updatedAt: now }
}
