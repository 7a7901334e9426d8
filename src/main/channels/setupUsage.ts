/*
 * Collects the AI profiles at work for the set-up, keeps one for each provider and asks their
 * runtimes for usage at the same time. The profiles come from the defaults and from the routine
 * runs of active set-up jobs. A provider that cannot answer gets a report marked unavailable, so
 * the others still show.
 */
import { providerDisplayName } from '../../shared/records/aiProviders.ts'
import type { RunProfile } from '../../shared/records/runProfiles.ts'
import type { UsageReport } from '../../shared/records/runtimeStatus.ts'
import { isSetupJobActive } from '../../shared/setup/setupJobStates.ts'
import type { ApplicationServices } from '../ApplicationServices.ts'

/** How much of the user's plans is used, for each AI that works for the set-up. */
export async function readSetupUsage({ shell, runtime }: ApplicationServices) {
  const { workspace, aiDefaults } = shell
  const journey = await workspace.require('setup').journey.snapshot()
  const profiles = [aiDefaults.backgroundProfile]
  // The conversation profile counts only once sources have been selected.
  if (journey.sourceSelectionIds.length > 0) profiles.push(aiDefaults.conversationProfile)
  // Both are undefined while the workspace has no opening; the loop then stops at the first active
  // job.
  const { gates, client } = workspace.opening?.services.routines ?? {}
  for (const job of journey.jobs) {
    const { routineOccurrenceId } = job
    if (!routineOccurrenceId || !isSetupJobActive(job)) continue
    // Leaves the loop rather than skipping one job, because the gate is the same for all of them.
    if (gates?.execution.read().state !== 'ready') break
    const run = await client?.store.occurrence(routineOccurrenceId)
    // The profile the run really uses goes before the one asked for.
    const profile = run?.effectiveProfile ?? run?.requestedProfile
    if (profile) profiles.push(profile)
  }
  const folder = workspace.requireOpenWorkspace()
  // Later entries win: background A/x, conversation B/y and a job with A/z leave A/z and B/y.
  const latest = new Map(profiles.map((profile) => [profile.providerId, profile]))
  // The connection is looked up inside then, so that even a direct throw there reaches the catch.
  return Promise.all(
    [...latest.values()].map((profile) =>
      Promise.resolve()
        .then(() => runtime.registry.connection(profile).runtime.inspectUsage(folder, false))
        .catch(() => unavailableUsage(profile)),
    ),
  )
}

function unavailableUsage({ providerId }: RunProfile): UsageReport {
  return {
    schemaVersion: 1,
    providerId,
    providerDisplayName: providerDisplayName(providerId),
    status: 'unavailable',
    message: 'Usage unavailable for this connection.',
    subscriptionLabel: null,
    windows: [],
    extraUsage: null,
    attribution: [],
    generatedAt: new Date().toISOString(),
    experimental: false,
  }
}
