/*
 * Describes a change of a runtime connection's account, either pending or complete, together with
 * the proof of its outcome. Field schemas check each value alone; the refinements then tie them
 * together. Completion needs a proof, a sign-out cannot end signed in, and a signed-in proof must
 * match the record's own provider and connection.
 */
import * as z from 'zod'
import { boundRunProfileSchema } from './runProfiles.ts'
import { recordIdSchema, utcDateTimeSchema } from './scalars.ts'

/** What was verified about the account after a change. */
export const accountChangeProofSchema = z.discriminatedUnion('state', [
  z.object({
    state: z.literal('signed-in'),
    profile: boundRunProfileSchema,
    verifiedAt: utcDateTimeSchema,
  }),
  z.object({ state: z.literal('signed-out'), verifiedAt: utcDateTimeSchema }),
  z.object({ state: z.literal('unchanged'), verifiedAt: utcDateTimeSchema }),
])
export type AccountChangeProof = z.infer<typeof accountChangeProofSchema>

/** One change of the account that a runtime connection works with. */
export const runtimeAccountChangeSchema = z
  .object({
    id: z.uuid(),
    providerId: recordIdSchema,
    connectionId: recordIdSchema,
    kind: z.enum(['sign-in', 'switch-account', 'verify-account', 'change-runtime', 'sign-out']),
    requestedAt: utcDateTimeSchema,
    state: z.enum(['pending', 'complete']),
    proof: accountChangeProofSchema.nullable(),
  })
  .refine(({ state, proof }) => state === 'pending' || proof !== null, {
    path: ['proof'],
    message: 'Completed account change needs verified evidence.',
  })
  .refine(({ kind, proof }) => kind !== 'sign-out' || proof?.state !== 'signed-in', {
    path: ['proof'],
    message: 'Account change proof has the wrong effect.',
  })
  .refine(({ providerId, connectionId, proof }) => {
    // Only a signed-in proof carries a profile to compare. A null proof also passes here, since
    // `proof?.state` is then undefined; whether null is allowed depends on `state`, in the first
    // refinement.
    if (proof?.state !== 'signed-in') return true
    const { profile } = proof
    return profile.providerId === providerId && profile.connectionId === connectionId
  }, 'Account change proof crossed a provider connection.')
export type RuntimeAccountChange = z.infer<typeof runtimeAccountChangeSchema>
