import * as z from 'zod'
import { offsetDateTimeSchema } from '../../records/scalars.ts'

/** Tells that what a notice complains of has been done since. */
export const issueSettlementSchema = z.object({
  workspaceId: z.string().min(1),
  issueId: z.string().min(1),
  /** Null: a notice without targets. */
  targetId: z.string().min(1).nullable(),
  completedAt: offsetDateTimeSchema,
})
export type IssueSettlement = z.infer<typeof issueSettlementSchema>
