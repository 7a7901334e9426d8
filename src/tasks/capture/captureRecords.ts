import * as z from 'zod'
import { sourceFailureSchema } from '../../shared/errors/sourceFailure.ts'
import { sourceRevisionSchema } from '../../shared/node/supervision/capturePublication.ts'
import { captureSegmentSchema } from '../../shared/records/captureEvidence.ts'
import {
  routineHistoryRangeSchema,
  routineProblemSchema,
} from '../../shared/records/routineProgress.ts'
import { runProfileSchema } from '../../shared/records/runProfiles.ts'
import {
  calendarDateSchema,
  countSchema,
  hexDigestSchema,
  offsetDateTimeSchema,
  recordIdSchema,
} from '../../shared/records/scalars.ts'
import {
  sourceAccessSchema,
  sourceGapSchema,
  sourceObservationSchema,
} from '../../shared/records/sources.ts'
import { captureReceiptSchema } from '../../shared/records/taskCapture.ts'
import {
  checkObligationInvariants,
  obligationCounterpartySchema,
  obligationDraftSchema,
  obligationPreferencesSchema,
  obligationSourceSchema,
} from '../../shared/records/tasks.ts'
import { trimmedText } from '../../shared/records/trimmedText.ts'
import { normalizeCounterparty } from '../identityKeys.ts'

// What a capture pass saves between its steps. A record that isn't valid any more counts as none, and
// its step is done again.

export const mostObservations = 2000
const mostProposals = 500

const rangeFields = { from: offsetDateTimeSchema, through: offsetDateTimeSchema }
const isForward = ({ from, through }: { from: string; through: string }) =>
  Date.parse(from) <= Date.parse(through)

/** A part of evidence that is too long for one request. */
const captureExcerptSchema = z
  .strictObject({
    /** The identity of the whole. */
    source: hexDigestSchema,
    index: countSchema,
    total: z.int().min(1),
  })
  .refine(({ index, total }) => index < total)

/** One piece of evidence, whoever has read it. */
const captureObservationSchema = z.object({
  /** The run to which it belongs now. */
  runId: z.string(),
  /** `local-memory` for what lies in the workspace. */
  connectorId: z.string(),
  capability: z.string(),
  providerToolName: z.string(),
  occurredAt: z.string(),
  /** The text, or what a tool has answered. */
  output: z.json(),
  externalAccountId: z.string().optional(),
  identityRevisionHash: z.string().nullable().optional(),
  runtimeProviderId: z.string().optional(),
  operationKey: z.string().optional(),
  input: z.record(z.string(), z.json()).optional(),
  /** What a task from here cites. */
  evidenceTemplate: obligationSourceSchema.optional(),
  captureExcerpt: captureExcerptSchema.optional(),
  contextComplete: z.boolean().optional(),
  segments: z.array(captureSegmentSchema).optional(),
  /** Its time is that of its reading: what it says may be of any time before. */
  undated: z.literal(true).optional(),
})
export type CaptureObservation = z.infer<typeof captureObservationSchema>

export const captureObservationsSchema = z.array(captureObservationSchema).max(mostObservations)

/** What the model has answered about one batch, valid or not. */
export const captureRecoveryCheckpointSchema = z.object({
  ...rangeFields,
  structured: z.json(),
  observations: captureObservationsSchema,
})

const hasSourceRead = ({ observations }: { observations: CaptureObservation[] }) =>
  observations.some(({ connectorId }) => connectorId !== 'local-memory')

/** What acquisition runs have read of a whole range. */
export const captureAcquisitionSchema = z
  .strictObject({ ...rangeFields, observations: captureObservationsSchema })
  .refine(
    (saved) => isForward(saved) && hasSourceRead(saved),
    'Completed acquisition requires observed source reads and its exact range.',
  )
export type CaptureAcquisition = z.infer<typeof captureAcquisitionSchema>

export const partialCaptureAcquisitionSchema = z
  .strictObject({
    ...rangeFields,
    nextFrom: offsetDateTimeSchema,
    observations: captureObservationsSchema,
  })
  .refine(
    (saved) =>
      Date.parse(saved.from) < Date.parse(saved.nextFrom) &&
      Date.parse(saved.nextFrom) < Date.parse(saved.through) &&
      hasSourceRead(saved),
    'Partial acquisition requires completed source windows within its original range.',
  )
export type PartialCaptureAcquisition = z.infer<typeof partialCaptureAcquisitionSchema>

/** What a run that reads sources has to answer. */
export const captureAcquisitionOutputSchema = z.strictObject({ complete: z.boolean() })

const resourceSchema = z.enum(['mail', 'calendar'])
const mostEntries = 2000

/** What the collector has come to, without the evidence itself. */
const collectionSummarySchema = z.strictObject({
  range: routineHistoryRangeSchema,
  failures: z
    .array(
      z.strictObject({
        access: sourceAccessSchema.nullable(),
        resource: resourceSchema,
        failure: sourceFailureSchema,
        observedAt: offsetDateTimeSchema,
        /** Another work already recovers the source. */
        deferred: routineProblemSchema
          .refine(({ deferredFrom }) => deferredFrom !== undefined)
          .optional(),
      }),
    )
    .max(mostEntries),
  completed: z.array(sourceObservationSchema).max(mostEntries),
  discoveries: z
    .array(z.strictObject({ resource: resourceSchema, observedAt: offsetDateTimeSchema }))
    .max(mostEntries),
  /** One that isn't finished is never saved. */
  pending: z.literal(false),
  coverageComplete: z.boolean(),
  acquisitionComplete: z.boolean().optional(),
  gaps: z.array(sourceGapSchema).max(mostEntries).optional(),
})
export type CollectionSummary = z.infer<typeof collectionSummarySchema>

/** Stands before the saved observations of a pass. */
export const captureEvidenceSnapshotSchema = z
  .strictObject({
    kind: z.literal('capture-evidence-snapshot-1'),
    operation: recordIdSchema.nullable(),
    ...rangeFields,
    savedEvidenceOnly: z.boolean(),
    collection: collectionSummarySchema.nullable(),
  })
  .refine(
    (saved) =>
      isForward(saved) &&
      (!saved.collection ||
        (saved.collection.range.from === saved.from &&
          saved.collection.range.through === saved.through)),
  )
export type CaptureEvidenceSnapshot = z.infer<typeof captureEvidenceSnapshotSchema>

/** A task as the model proposes it. The rules between its fields are added below. */
const proposalFields = z.strictObject({
  actionKind: z.enum(['commitment', 'request', 'decision']).default('request'),
  ...z.strictObject(obligationDraftSchema.shape).omit({ sources: true }).shape,
  /** That is up to the user. */
  scheduledFor: z.null(),
  quote: trimmedText(2000),
  sourceLabel: trimmedText(300),
  sourceOccurredAt: offsetDateTimeSchema,
  /** The source's id in the prompt. */
  providerItemId: trimmedText(1000).nullable(),
  // How the model reads the quote.
  explicitAction: z.boolean(),
  explicitActor: z.boolean(),
  ambiguousIdentity: z.boolean(),
  hypothetical: z.boolean(),
  conditional: z.boolean(),
  question: z.boolean(),
})

const captureProposalSchema = proposalFields.superRefine((proposal, issues) => {
  checkObligationInvariants(proposal, issues)
  const counterparty = normalizeCounterparty(proposal.counterparty)
  const { error } = obligationCounterpartySchema.nullable().safeParse(counterparty)
  for (const { message } of error?.issues ?? [])
    issues.addIssue({ code: 'custom', path: ['counterparty'], message })
})
export type CaptureProposal = z.infer<typeof captureProposalSchema>

const addressSchema = z.email().max(320)

/** One odd address among many people is no reason to ask for the whole answer again. */
const participantSchema = z
  .strictObject({
    email: z.preprocess(
      (value) => (addressSchema.safeParse(value).success ? value : null),
      addressSchema.nullable(),
    ),
    name: z.preprocess(
      (value) => (typeof value === 'string' && !value.trim() ? null : value),
      trimmedText(200).nullable(),
    ),
    quote: trimmedText(2000),
    sourceOccurredAt: offsetDateTimeSchema,
  })
  .refine(
    ({ email, name }) => email !== null || name !== null,
    'A participant requires an email address or name',
  )
export type CaptureParticipant = z.infer<typeof participantSchema>

const mostParticipants = 1000
const participantsSchema = z.array(participantSchema).max(mostParticipants)

/** Whoever has neither a name nor an address that can be read says nothing. */
function withoutNameless(value: unknown) {
  if (!Array.isArray(value)) return value
  return value.filter(
    (entry) =>
      !entry ||
      typeof entry !== 'object' ||
      (typeof entry.name === 'string' && entry.name.trim()) ||
      addressSchema.safeParse(entry.email).success,
  )
}

export const captureResultSchema = z.strictObject({
  proposals: z.array(captureProposalSchema).max(mostProposals),
  todayParticipants: z.preprocess(withoutNameless, participantsSchema),
})
export type CaptureResult = z.infer<typeof captureResultSchema>

const ownWork = {
  direction: z.literal('self_assigned'),
  counterparty: z.null(),
}

/** What the model is asked for: each scope with what belongs to it. */
export const captureResultContractSchema = z.strictObject({
  proposals: z
    .array(
      z.union([
        proposalFields.extend({
          scope: z.literal('interpersonal'),
          direction: z.enum(['owed_by_user', 'owed_to_user']),
          counterparty: obligationCounterpartySchema,
        }),
        proposalFields.extend({ scope: z.literal('personal'), ...ownWork }),
        proposalFields.extend({
          scope: z.literal('project'),
          ...ownWork,
          project: proposalFields.shape.project.unwrap(),
        }),
      ]),
    )
    .max(mostProposals),
  todayParticipants: z
    .array(
      z.strictObject({
        email: addressSchema.nullable(),
        name: trimmedText(200).nullable(),
        quote: trimmedText(2000),
        sourceOccurredAt: offsetDateTimeSchema,
      }),
    )
    .max(mostParticipants),
})

/** An invalid answer that is still worth a repair. */
export const captureResultEnvelopeSchema = z.looseObject({
  proposals: z.array(z.unknown()).max(mostProposals),
  todayParticipants: z.array(z.unknown()).max(mostParticipants),
})

export const captureReceiptSummarySchema = z.strictObject(
  z.strictObject(captureReceiptSchema.shape).pick({
    sources: true,
    historical: true,
    observedReads: true,
    batch: true,
    sourceRange: true,
    sourceCoverageComplete: true,
    sourceAcquisitionComplete: true,
    sourceGaps: true,
    sourceAnalysisComplete: true,
    sourceDiscoveries: true,
    sourceFailures: true,
    sourceObservations: true,
  }).shape,
)
export type CaptureReceiptSummary = z.infer<typeof captureReceiptSummarySchema>

/** Where a proposal is said, for each source that says it: a long one can't be read again here. */
const proposalStatementSchema = z.strictObject({
  source: hexDigestSchema,
  sentence: z.string(),
  origin: z.string(),
})

/** All that a pass needs to place its tasks, also without the AI. */
export const captureReviewedReadySchema = z
  .strictObject({
    kind: z.literal('capture-reviewed-ready-1'),
    ...rangeFields,
    setup: z.boolean(),
    savedEvidenceOnly: z.boolean(),
    profile: runProfileSchema.nullable(),
    preferences: obligationPreferencesSchema,
    authority: hexDigestSchema,
    dailyDate: calendarDateSchema,
    dailyContextKey: hexDigestSchema.nullable(),
    /** The local evidence that the pass has used. */
    localSources: z.array(sourceRevisionSchema).max(mostObservations),
    /** The evidence of the set-up that is done with the publication. */
    sourceRevisions: z.array(sourceRevisionSchema).max(mostObservations),
    proposals: z.array(captureProposalSchema).max(mostProposals),
    /** By proposal. */
    statements: z.array(z.array(proposalStatementSchema)).max(mostProposals),
    /** The proposals that the user has to look at. */
    uncertain: z.array(countSchema).max(mostProposals),
    observations: captureObservationsSchema,
    summary: captureReceiptSummarySchema,
    /** Before the review of long threads has taken some out. */
    proposed: countSchema,
    effectiveProfile: runProfileSchema.nullable(),
    fallbackReason: z.string().nullable(),
    recoveryKey: z.string().nullable(),
    acquisitionKey: z.string().nullable(),
  })
  .refine(
    (ready) => isForward(ready) && ready.uncertain.every((index) => index < ready.proposals.length),
  )
export type CaptureReviewedReady = z.infer<typeof captureReviewedReadySchema>
