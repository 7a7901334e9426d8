import type { ArtifactReference } from '../../../../shared/records/runs.ts'
import type { EventOf } from '../transcript/ConversationTurnView.ts'

/** One version of one document. */
function previewIdentityKey(reference: ArtifactReference) {
  const { revision } = reference
  if ('itemId' in reference) return `library:${reference.itemId}:${revision}`
  if (reference.artifactKind === 'memory') return `memory:${reference.documentId}:${revision}`
  return `file:${reference.artifactId}:${revision}`
}

/** What counts as something new to see: a file that is shown again does, and so does another page. */
export function previewObservationKey({ artifact, runId, sequence }: EventOf<'artifact'>) {
  const identity = previewIdentityKey(artifact)
  if ('itemId' in artifact) return `${identity}:${JSON.stringify(artifact.locator)}`
  const isShownFile = artifact.artifactKind === 'file' && artifact.operation === 'shown'
  return isShownFile ? `${identity}:shown:${runId}:${sequence}` : `${identity}:`
}

/** The assistant wants it to be seen. What it only wrote waits until the user asks. */
export const isAutoPreviewable = (reference: ArtifactReference) =>
  'itemId' in reference || reference.operation === 'shown'
