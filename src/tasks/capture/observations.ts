import { findQuote, foldQuote } from '../../shared/findQuote.ts'
import { restoreOutsideText } from '../../shared/outsideText.ts'
import type { CaptureEvidence } from '../../shared/records/captureEvidence.ts'
import type { ObligationSource } from '../../shared/records/tasks.ts'
import { normalizeMatchText } from '../identityKeys.ts'
import type { CaptureObservation, CaptureParticipant, CaptureProposal } from './captureRecords.ts'
import { jsonDigest } from './staging/jsonDigest.ts'

// What evidence says, as far as the model's answers are held against it.

/** Evidence from the workspace itself. */
export function localEvidenceObservation(
  { evidence, content, contextComplete, segments }: CaptureEvidence,
  runId: string,
): CaptureObservation {
  return {
    runId,
    connectorId: 'local-memory',
    providerToolName: evidence.sourceId,
    capability: evidence.kind === 'transcript' ? 'transcript.read' : 'meeting.read',
    occurredAt: evidence.occurredAt,
    output: content,
    evidenceTemplate: evidence,
    ...(contextComplete !== undefined && { contextComplete }),
    ...(segments && { segments }),
  }
}

/** Evidence that was read from an account of the user. */
export function collectedObservation(
  { evidence, content, contextComplete, segments, access, observedAt }: CaptureEvidence,
  runId: string,
): CaptureObservation {
  const { providerItemId, sourceId, occurredAt, kind } = evidence
  return {
    runId,
    connectorId: access?.connectorId ?? evidence.connectorId ?? 'gmail',
    capability: kind === 'email' ? 'email.read' : 'calendar.read',
    providerToolName: sourceId,
    occurredAt: observedAt ?? occurredAt,
    output: content,
    ...(access && { runtimeProviderId: access.providerId }),
    ...(access?.accountId && { externalAccountId: access.accountId }),
    ...(access && { identityRevisionHash: access.identityRevision }),
    operationKey: providerItemId ?? sourceId,
    evidenceTemplate: evidence,
    ...(contextComplete !== undefined && { contextComplete }),
    ...(segments && { segments }),
  }
}

/** The same for the same evidence, whichever run holds it. */
export function observationIdentity({
  runId: _,
  occurredAt: __,
  captureExcerpt: ___,
  ...observation
}: CaptureObservation) {
  const { evidenceTemplate } = observation
  return { ...observation, ...(evidenceTemplate && { occurredAt: evidenceTemplate.occurredAt }) }
}

/** Which source it is, for observations that know it. */
export function sourceIdentity(observation: CaptureObservation) {
  const { evidenceTemplate: template, runtimeProviderId, connectorId } = observation
  if (!template) return undefined
  return jsonDigest([
    'capture-source-1',
    runtimeProviderId ?? template.providerId,
    observation.externalAccountId ?? null,
    observation.identityRevisionHash ?? null,
    template.connectorId ?? connectorId,
    template.sourceId,
    template.providerItemId,
    template.documentId,
  ])
}

/** The quote as it stands in the evidence; nothing when it isn't there. */
export function quotedWords(quote: string, observation: CaptureObservation) {
  const words = foldQuote(restoreOutsideText(quote)).split(/[ "']/)
  for (const text of textsOf(observation)) {
    // Most texts don't hold the words at all, and this is soon seen.
    if (!words.every((word) => text.includes(word))) continue
    const found = findQuote(text, quote)
    if (found) return found
  }
  return undefined
}

/** Whether the source said the quote at that time. */
export function timestampMatches(time: string, observation: CaptureObservation, quote: string) {
  const { segments, evidenceTemplate, output } = observation
  const isSame = (other: string) => Date.parse(other) === Date.parse(time)
  if (segments)
    return segments.some(
      ({ occurredAt, content }) => isSame(occurredAt) && findQuote(content, quote) !== null,
    )
  if (evidenceTemplate && isSame(evidenceTemplate.occurredAt)) return true
  if (evidenceTemplate && typeof output === 'string') return output.includes(`${time} `)
  return stringsOf(output).some((text) => text.includes(time))
}

/** The evidence that says what a proposal quotes: the narrower, the more the proposal tells. */
export function matchingObservations(
  { quote, providerItemId, sourceOccurredAt }: CaptureProposal,
  observations: readonly CaptureObservation[],
) {
  const saying = observations.filter((observation) => quotedWords(quote, observation))
  const named = saying.filter(({ evidenceTemplate }) => {
    if (!evidenceTemplate) return false
    const { sourceId, documentId } = evidenceTemplate
    return [evidenceTemplate.providerItemId, sourceId, documentId].includes(providerItemId)
  })
  const wanted = named.length > 0 ? named : saying
  const timed = wanted.filter((one) => timestampMatches(sourceOccurredAt, one, quote))
  return timed.length > 0 ? timed : wanted
}

export function participantQuoted({ email, name, quote }: CaptureParticipant) {
  if (email && quote.toLowerCase().includes(email.toLowerCase())) return true
  const key = normalizeMatchText(name ?? '')
  return key !== '' && normalizeMatchText(quote).includes(key)
}

export function sourceKindOfCapability(capability: string): ObligationSource['kind'] {
  const [subject] = capability.split('.', 1)
  const kinds = ['calendar', 'meeting', 'transcript'] as const
  return kinds.find((kind) => kind === subject) ?? 'email'
}

function textsOf({ segments, output }: CaptureObservation) {
  return segments ? segments.map(({ content }) => content) : stringsOf(output)
}

/** All texts in a value, however deep they lie. */
export function stringsOf(value: unknown): string[] {
  if (typeof value === 'string') return [value]
  return typeof value === 'object' && value ? Object.values(value).flatMap(stringsOf) : []
}
