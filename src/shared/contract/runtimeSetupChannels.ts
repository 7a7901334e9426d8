import * as z from 'zod'
import { runProfileSchema } from '../records/runProfiles.ts'
import {
  browserSessionStateSchema,
  modelCatalogSchema,
  runtimeDescriptorSchema,
  runtimeHealthSchema,
  skillCatalogSchema,
  usageReportSchema,
} from '../records/runtimeStatus.ts'
import { nothing, request } from './channel.ts'

/** Without a provider, the selected one. */
const provider = z.object({ providerId: z.string().optional() })
const profile = z.object({ profile: runProfileSchema.optional() })

/** What a runtime is, who is signed in to it and what it offers. */
export const runtimeSetupChannels = {
  /** Of the selected runtime. */
  'runtime.health': request(nothing, runtimeHealthSchema),
  'runtime.setup.inspect': request(provider, runtimeDescriptorSchema),
  'runtime.setup.authenticate': request(provider, runtimeDescriptorSchema),
  /** Follows a sign-in that takes place in the browser. */
  'runtime.setup.authentication': request(
    z.discriminatedUnion('action', [
      z.object({ providerId: z.string(), action: z.literal('inspect') }),
      z.object({
        providerId: z.string(),
        action: z.enum(['open', 'copy', 'cancel']),
        sessionId: z.string().min(1),
      }),
    ]),
    browserSessionStateSchema,
  ),
  'runtime.setup.signOut': request(provider, runtimeDescriptorSchema),
  'runtime.setup.switchAccount': request(provider, runtimeDescriptorSchema),
  /** Asks the user for the runtime's program file. */
  'runtime.chooseExecutable': request(
    provider,
    z.object({ path: z.string().nullable(), health: runtimeHealthSchema }),
  ),
  'runtime.modelCatalog': request(profile, modelCatalogSchema),
  'runtime.skillCatalog': request(profile, skillCatalogSchema),
  'runtime.usage': request(
    profile.extend({ refresh: z.boolean().default(false) }),
    usageReportSchema,
  ),
}
