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
  /** For those who can't wait; null until it was read for the first time. */
  latest: SetupJourney | null = null
  #needs: Needs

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

  async change(change: (journey: SetupJourney) => SetupJourney) {
    await this.read()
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

  now() {
    return this.#needs.clock.now().toISOString()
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
