/*
 * Gives tests a fixed onboarding identity and a temporary folder that is removed when the test
 * finishes.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import { defaultCommunicationStyle } from '../../src/shared/records/defaultCommunicationStyle.ts'
import type { OnboardingIdentity } from '../../src/shared/records/setupJourney.ts'

export const identity: OnboardingIdentity = {
  executiveName: 'Ada',
  tavrinName: 'Tavrin',
  timezone: 'Europe/Berlin',
  communication: { ...defaultCommunicationStyle },
  storageClassification: 'local',
}

/** A folder for user data and workspaces that goes with the test. */
export async function makeHome() {
  const home = await mkdtemp(join(tmpdir(), 'home-'))
  // Registered at once, so the folder goes even if a later step of the test fails. This needs a
  // running test; outside one, Vitest refuses the call.
  onTestFinished(() => rm(home, { recursive: true, force: true, maxRetries: 5 }))
  return home
}
