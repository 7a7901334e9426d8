import { randomUUID } from 'node:crypto'
import { diagnostics } from '../shared/diagnostics/DiagnosticsFacade.ts'
import type { SetupJourney } from '../shared/records/setupJourney.ts'
import { initialSetupJourney } from './initialSetupJourney.ts'
import type { SetupStateStore } from './SetupStateStore.ts'

interface Needs {
  workspaceId: string
  store: SetupStateStore
  /** Learns of every stored change. */
  changed: (journey: SetupJourney) => void
}

/** Leads the user of one workspace through setup; the only one that changes its journey. */
export class SetupJourneyCoordinator {
  #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  async state(): Promise<SetupJourney> {
    const { store, workspaceId } = this.#needs
    const stored = await store.read()
    if (stored) return stored
    const now = new Date().toISOString()
    return store.initialize(initialSetupJourney(workspaceId, randomUUID(), now))
  }

  begin() {
    return this.#change((journey) =>
      journey.lifecycle === 'not-started'
        ? { ...journey, lifecycle: 'active', dismissedAt: null }
        : journey,
    )
  }

  /** Takes up setup where the user left it. */
  resume() {
    return this.#change((journey) => ({
      ...journey,
      lifecycle: isUnderWay(journey) ? journey.lifecycle : 'active',
      dismissedAt: null,
    }))
  }

  /** The user puts setup aside. What was prepared for its last screen no longer counts. */
  dismiss() {
    return this.#change((journey) => ({
      ...journey,
      dismissedAt: new Date().toISOString(),
      handoff: null,
    }))
  }

  close() {
    return this.#needs.store.close()
  }

  async #change(change: (journey: SetupJourney) => SetupJourney) {
    await this.state()
    let isChanged = false
    const update = this.#needs.store.update((journey) => {
      const changed = change(journey)
      isChanged = JSON.stringify(changed) !== JSON.stringify(journey)
      return isChanged ? { ...changed, updatedAt: new Date().toISOString() } : journey
    })
    const stored = await update.catch((error) => {
      diagnostics.capture('setup.failed', error, { stage: 'storage' })
      throw error
    })
    if (isChanged) this.#needs.changed(stored)
    return stored
  }
}

function isUnderWay({ lifecycle }: SetupJourney) {
  return lifecycle !== 'not-started' && lifecycle !== 'paused'
}
