import * as z from 'zod'
import { ProductError } from '../errors/ProductError.ts'
import type { RoutineProblem } from './routineProgress.ts'
import { runConfigurationSchema } from './runProfiles.ts'
import {
  calendarDateSchema,
  countSchema,
  hexDigestSchema,
  offsetDateTimeSchema,
  recordIdSchema,
} from './scalars.ts'
import { trimmedText } from './trimmedText.ts'

const nonEmptyText = z.string().min(1)
const titleSchema = z.string().max(500)

/** Something that priorities may rest on. */
export const pictureEvidenceSchema = z.strictObject({
  id: recordIdSchema,
  /** The source record that it comes from. */
  sourceId: recordIdSchema,
  kind: z.enum(['user', 'memory', 'document', 'conversation', 'email', 'meeting', 'commitment']),
  title: titleSchema,
  text: z.string().max(24_000),
  revision: z.string().max(200),
})
export type PictureEvidence = z.infer<typeof pictureEvidenceSchema>

/** A saved result that the picture draws on. */
const pictureResultSchema = z.discriminatedUnion('kind', [
  z.strictObject({
    kind: z.literal('briefing'),
    id: recordIdSchema,
    localDate: calendarDateSchema,
    revision: nonEmptyText,
    title: titleSchema,
  }),
  z.strictObject({
    kind: z.literal('commitment'),
    id: recordIdSchema,
    revision: nonEmptyText,
    title: titleSchema,
    /** A proposed task rather than a task. */
    candidate: z.boolean(),
  }),
])
export type PictureResult = z.infer<typeof pictureResultSchema>

const priorityGroundingSchema = z.strictObject({
  evidenceId: recordIdSchema,
  /** The exact words of the evidence; fewer would support anything. */
  quote: trimmedText(2000, 20),
})
export type PriorityGrounding = z.infer<typeof priorityGroundingSchema>

const groundingSchema = z.array(priorityGroundingSchema).max(5)

export const prioritySchema = z.strictObject({
  id: recordIdSchema,
  title: trimmedText(300),
  reason: z.string().max(1500),
  nextAction: trimmedText(1000),
  evidenceIds: z.array(recordIdSchema).min(1).max(20),
  grounding: groundingSchema.optional(),
  /** `user`: stated or edited by the user. */
  origin: z.enum(['user', 'inferred']),
  /** Kept when the picture is prepared again. */
  pinned: z.boolean(),
})
export type Priority = z.infer<typeof prioritySchema>

const prioritiesSchema = z.array(prioritySchema).max(3)

/** The part of a picture that is generated. */
const workingPictureDraftSchema = z.strictObject({
  summary: z.string().max(3000),
  priorities: prioritiesSchema,
  /** One concrete question for the user. */
  missingContext: z.string().max(1000).nullable(),
})
export type WorkingPictureDraft = z.infer<typeof workingPictureDraftSchema>

/** What the model must answer: a draft that grounds every priority, if only in an empty list. */
export const prioritiesGeneratorOutputSchema = workingPictureDraftSchema.extend({
  priorities: z.array(prioritySchema.extend({ grounding: groundingSchema })).max(3),
})
export type PrioritiesGeneratorOutput = z.infer<typeof prioritiesGeneratorOutputSchema>

/** A saved analysis, used again for the same inputs. */
export const prioritiesAnalysisStageSchema = z.strictObject({
  version: z.literal(1),
  inputRevision: hexDigestSchema,
  generated: workingPictureDraftSchema,
  /** The profile that produced it. */
  configuration: runConfigurationSchema.nullable(),
})
export type PrioritiesAnalysisStage = z.infer<typeof prioritiesAnalysisStageSchema>

const responsibilitiesSchema = z.string().max(12_000)

/** The current understanding of the user's work, saved in the Priorities note. */
export const workingPictureSchema = workingPictureDraftSchema.extend({
  noteId: recordIdSchema,
  /** The note's revision; `new` before the first save. */
  revision: nonEmptyText,
  /** Identity of the inputs; a change by the user replaces it. */
  inputRevision: nonEmptyText,
  localDate: calendarDateSchema,
  updatedAt: offsetDateTimeSchema,
  /** What the user has shared. */
  responsibilities: responsibilitiesSchema,
  evidence: z.array(pictureEvidenceSchema.omit({ text: true })).max(100),
  results: z.array(pictureResultSchema).max(20),
  /** It must be prepared again. */
  stale: z.boolean(),
  taskEvidenceRevision: hexDigestSchema.nullable().optional(),
  /** Where in the list of sources this preparation started, and where the next one goes on. */
  sourceOffset: countSchema.optional(),
  nextSourceOffset: countSchema.nullable().optional(),
})
export type WorkingPicture = z.infer<typeof workingPictureSchema>

export const workingPictureEditSchema = z.strictObject({
  /** The revision that the editor read. */
  expectedRevision: nonEmptyText,
  responsibilities: responsibilitiesSchema.optional(),
  priorities: prioritiesSchema.optional(),
})
export type WorkingPictureEdit = z.infer<typeof workingPictureEditSchema>

/** Preparing priorities ran out of its turn: a signal to go on later, not a failure. */
export class WorkingPictureContinuation extends Error {
  override readonly name = 'WorkingPictureContinuation'
  readonly picture: WorkingPicture

  constructor(picture: WorkingPicture) {
    super('Priorities will continue in a fresh dispatch.')
    this.picture = picture
  }
}

/** Saved results that priorities need could not be read. */
export class PrioritiesSourceError extends ProductError {
  readonly problem: RoutineProblem

  constructor(source: 'email' | 'calendar' | 'meeting briefs' | 'commitments', cause: unknown) {
    const message = `The saved ${source} could not be read while preparing your priorities.`
    super('runtime-unavailable', message, {}, { cause })
    this.problem = {
      code: 'source-unavailable',
      summary: message,
      resolution: 'Retry the update. Your saved results remain available.',
      action: 'retry',
    }
  }
}

const noReply =
  /\b(unanswered|no (?:reply|response)|not (?:replied|responded)|never (?:replied|responded)|still outstanding)\b/i

/** A reply may simply not have been read: only a quote can show that none came. */
export function claimsNoReplyWithoutEvidence({ title, reason, nextAction, grounding }: Priority) {
  return (
    noReply.test(`${title} ${reason} ${nextAction}`) &&
    !grounding?.some(({ quote }) => noReply.test(quote))
  )
}
