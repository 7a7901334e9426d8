/*
 * Puts together the memory reviews: the runner, the changes they make, and the decisions they
 * leave open. Mail is optional and needs both the sources and the policy service. Its evidence is
 * fed by watching connector reads, and a run gets it back through the `connector_evidence` tool,
 * by its own run id and a key.
 */
import { applyProposals } from '../../../health/reviews/applyProposals.ts'
import { MemoryReviewRunner } from '../../../health/reviews/MemoryReviewRunner.ts'
import { SharedEvidence } from '../../../health/reviews/SharedEvidence.ts'
import { ReviewChanges } from '../../../routines/memory/reviews/ReviewChanges.ts'
import { RoutineReviews } from '../../../routines/memory/reviews/RoutineReviews.ts'
import type { RoutineStore } from '../../../shared/node/routineStore/RoutineStoreOperations.ts'
import type { HealthQuery } from '../../../shared/records/memoryHealth.ts'
import { ConnectorToolArguments } from '../../../shared/records/productTools.ts'
import type { WorkspaceOpening } from '../WorkspaceOpening.ts'

/** The reviews of the memory. There are none while nobody keeps what they leave to the user. */
export function createReviews(opening: WorkspaceOpening, store: RoutineStore) {
  const { health } = opening.services
  const decisions = health?.ports.decisions
  // The port is looked at once, so `createDecisions` must have set it before; setting it later
  // brings no reviews.
  if (!decisions) return undefined
  const { folder: workspacePath, manifest, application } = opening
  const { workspaceId } = manifest
  const { memory, runtime } = application
  const { registry, capacity } = runtime
  return new RoutineReviews({
    memory,
    store,
    decisions,
    changes: new ReviewChanges({ workspace: workspacePath, memory }),
    reviewer: new MemoryReviewRunner({
      registry,
      capacity,
      workspaceId,
      workspacePath,
      mail: openMail(opening),
    }),
    async openFindings() {
      // One call gives at most 100 open candidates.
      const only: Partial<HealthQuery> = { evidenceClasses: ['candidate'], states: ['open'] }
      return (await health.worker.query({ ...only, limit: 100 })).items
    },
    apply: (operations, options) => applyProposals(memory, operations, options),
  })
}

/** Nothing while the user's accounts can't be read. */
function openMail(opening: WorkspaceOpening) {
  const { sources, policy } = opening.services
  if (!sources || !policy) return undefined
  const { tools } = opening.application.runtime
  const access = (providerId: string) =>
    sources.access.resolveAllowedConnectorAccess({ providerId, localOnly: true })
  const evidence = new SharedEvidence(async () => {
    // Both lookups start before the policy is read, and a failure of either fails the whole
    // answer.
    const providers = ['anthropic', 'openai'].map(access)
    return [await policy.authority.readPolicy(), await Promise.all(providers)]
  })
  // Watching lasts until the workspace ends, while the tool is there only once `offerEvidence` is
  // called.
  opening.onEnd(policy.governor.watchReads(evidence))
  // Only reviews know what to do with it.
  const offerEvidence = () =>
    tools.add({
      names: ['connector_evidence'],
      // Input that doesn't fit the schema throws here, before any evidence is read.
      execute: (_, input, { runId }) =>
        evidence.read(runId, ConnectorToolArguments.connector_evidence.parse(input).key),
    })
  return { access, evidence, offerEvidence }
}
