import * as z from 'zod'
import { workspacePolicySchema } from '../records/actionPolicy.ts'
import { nothing, request } from './channel.ts'

const { memoryMaintenance, localTools } = workspacePolicySchema.shape
const dailyLimit = z.int().min(0).max(1000)

export const policyChannels = {
  'policy.get': request(nothing, workspacePolicySchema),
  /** Whether the workspace's file allows what this user has not allowed here, so that it doesn't count. */
  'policy.hasForeignRights': request(nothing, z.boolean()),
  'policy.update': request(
    z.object({
      allowedRecipients: z.array(z.string().max(320)).max(500),
      allowedDomains: z.array(z.string().max(253)).max(200),
      communicationDailyLimit: dailyLimit,
      calendarMutationDailyLimit: dailyLimit,
      globalPaused: z.boolean(),
      // Without their defaults: a request that left them out would reset what the user allowed.
      memoryMaintenance: memoryMaintenance.unwrap(),
      localTools: localTools.unwrap(),
    }),
    workspacePolicySchema,
  ),
}
