import { diagnostics } from '../../../shared/diagnostics/DiagnosticsFacade.ts'
import type { WorkspaceOpening } from '../WorkspaceOpening.ts'
import { readSetupDraft } from './openSetup.ts'

/** Once all services stand: hands over the first answers, and goes on where the set-up was. */
export async function takeUpSetup(opening: WorkspaceOpening) {
  try {
    await handOverDraft(opening)
  } catch (failure) {
    // The answers stay where they are, and the next opening tries again.
    diagnostics.capture('setup.failed', failure, { stage: 'storage' })
  }
  opening.services.setup?.takeUp()
}

async function handOverDraft(opening: WorkspaceOpening) {
  const { services, application, created } = opening
  const draft = await readSetupDraft(opening)
  const journey = services.setup?.journey
  if (!draft || !journey) {
    // Those of another folder are of no use once there is a workspace.
    if (created && journey) await application.setupDraft.clear()
    return
  }
  if ((await journey.snapshot()).currentStep === 'you') await journey.continueToContext(0)
  if (draft.responsibilities.trim()) {
    const picture = services.priorities?.picture
    // They wait until there is a place for them.
    if (!picture) return
    await picture.setResponsibilities(draft.responsibilities)
  }
  await application.setupDraft.clear()
}
