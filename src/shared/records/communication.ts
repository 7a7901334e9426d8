import * as z from 'zod'

/** How the user wants to be spoken to. Shapes the assistant's own prose, grants no authority. */
export const communicationStyleSchema = z.strictObject({
  style: z.enum(['direct', 'considered', 'plain']),
  length: z.enum(['brief', 'balanced', 'detailed']),
  tone: z.enum(['professional', 'warm', 'casual']),
  challenge: z.enum(['gentle', 'balanced', 'candid']),
  /** The user's own words. */
  custom: z.string().max(2000),
})
export type CommunicationStyle = z.infer<typeof communicationStyleSchema>

export const communicationSnapshotSchema = z.object({
  preferences: communicationStyleSchema,
  /** What an update must name as its expected revision. */
  revision: z.string().min(1),
})
export type CommunicationSnapshot = z.infer<typeof communicationSnapshotSchema>

/** The preferences as captured for one run. */
export const runCommunicationSchema = communicationSnapshotSchema.extend({
  /** The workspace's custom instructions. */
  overrides: z.string().max(250_000),
})
export type RunCommunication = z.infer<typeof runCommunicationSchema>

/** A sample answer that shows the user a style before it is saved. */
export const communicationPreviewSchema = z.object({
  text: z.string().min(1).max(12_000),
  providerId: z.string(),
  modelId: z.string().nullable(),
})
export type CommunicationPreview = z.infer<typeof communicationPreviewSchema>
