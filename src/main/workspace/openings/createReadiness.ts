import { RoutineReadiness } from '../../../routines/RoutineReadiness.ts'
import { inBackground } from '../../inBackground.ts'
import type { WorkspaceOpening } from '../WorkspaceOpening.ts'

/** Knows when routines have what they need. */
export function createReadiness(opening: WorkspaceOpening) {
  const { desktop, shell, runtime } = opening.application
  const setup = opening.services.setup?.routineWork
  const connected = () => opening.require('connectors').connected
  const readiness = new RoutineReadiness({
    clock: desktop.clock,
    works: opening.routineWork,
    ...(setup && { setup }),
    defaultProfile: () => shell.aiDefaults.backgroundProfile,
    listAccounts: async (providerId) =>
      connected().buildConnectorAccountCatalog({ providerId, localOnly: true }),
    lookForAccounts: async (providerId) => connected().refreshConnectorInventory({ providerId }),
  })
  opening.onEnd(runtime.notices.on('accountChanged', (providerId) => readiness.forget(providerId)))
  // On a first start nothing is known of any account, and the window is about to ask.
  inBackground(readiness.isReady('email-triage', null), 'connector.failed')
  return readiness
}
