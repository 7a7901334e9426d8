import * as z from 'zod'
import type { WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import { countSchema } from '../../shared/records/scalars.ts'

const operatingIdentitySchema = z.object({
  identity: z.string().min(1).max(1000),
  generation: countSchema,
})

/** Under which name a work is measured: a restore gives it a new generation, but not a new name. */
export function operatingIdentityOf({ id, generation, checkpoint }: WorkRecord) {
  const saved = operatingIdentitySchema.safeParse(checkpoint.operatingIdentity).data
  return saved?.generation === generation ? saved.identity : `${id}:${generation}`
}
