import * as z from 'zod'
import { type SavedDismissal, savedDismissalSchema } from '../../shared/records/routineStorage.ts'
import {
  type RoutinePreference,
  routineIdSchema,
  routinePreferenceSchema,
} from '../../shared/records/routines.ts'
import { countSchema, hexDigestSchema, utcDateTimeSchema } from '../../shared/records/scalars.ts'

const nonEmptyText = z.string().min(1)

/** The latest finished run of each routine, by the time of its result or by when it was due. */
export const resultHeadsSchema = z.strictObject({
  workspaceId: nonEmptyText,
  order: z.enum(['result', 'scheduled']),
  heads: z
    .array(
      z.strictObject({ routineId: routineIdSchema, occurrenceId: nonEmptyText, time: z.int() }),
    )
    .max(10)
    .refine((heads) => isDistinct(heads, ({ routineId }) => routineId)),
})
export type ResultHeads = z.infer<typeof resultHeadsSchema>

/** Tells whether the saved notices are still the ones that were saved. */
const issueProjectionStampSchema = z.strictObject({
  workspaceId: nonEmptyText,
  size: countSchema,
  digest: hexDigestSchema,
})
export type IssueProjectionStamp = z.infer<typeof issueProjectionStampSchema>

/** Documents that were being changed by a work whose record is lost. */
const lostChangesSchema = z.strictObject({
  workId: nonEmptyText,
  paths: z.array(z.string()),
  seenAt: utcDateTimeSchema,
})
type LostChanges = z.infer<typeof lostChangesSchema>

const families = {
  revision: countSchema,
  workspaceId: nonEmptyText,
  'supervision-write-scope': z.union([z.literal(0), z.literal(1)]),
  'generation:': countSchema,
  'cursor:': countSchema,
  'preferences-initialized:': z.boolean(),
  'reset:': z.string().refine((time) => !Number.isNaN(Date.parse(time))),
  'active-maintenance:': utcDateTimeSchema,
  'lost-changes:': lostChangesSchema,
}

/** Those whose values name the owner that stands behind the colon of their key. */
const ownedFamilies = {
  'preferences:': (workspaceId: string) =>
    z
      .array(routinePreferenceSchema.refine((one) => one.workspaceId === workspaceId))
      .refine((preferences) => isDistinct(preferences, ({ routineId }) => routineId)),
  'dismissals:': (workspaceId: string) =>
    z
      .array(savedDismissalSchema.refine((one) => one.workspaceId === workspaceId))
      .refine((dismissals) => isDistinct(dismissals, ({ issueId }) => issueId)),
  'result-heads:': (owner: string) =>
    resultHeadsSchema.refine(({ order, workspaceId }) => `${order}:${workspaceId}` === owner),
  'issue-projection:': (owner: string) =>
    issueProjectionStampSchema.refine(({ workspaceId }) => workspaceId === owner),
}

export interface ConfigValues {
  revision: number
  /** The one workspace that the database belongs to. */
  workspaceId: string
  'supervision-write-scope': 0 | 1
  [generation: `generation:${string}`]: number
  [cursor: `cursor:${string}`]: number
  [initialized: `preferences-initialized:${string}`]: boolean
  [resetAt: `reset:${string}`]: string
  [maintenanceEligibleAt: `active-maintenance:${string}`]: string
  [lostChanges: `lost-changes:${string}`]: LostChanges
  [preferences: `preferences:${string}`]: RoutinePreference[]
  [dismissals: `dismissals:${string}`]: SavedDismissal[]
  [resultHeads: `result-heads:${string}`]: ResultHeads
  [issueProjection: `issue-projection:${string}`]: IssueProjectionStamp
}

/** The value of a configuration row; throws when it is none that the store would write. */
export function parseConfigValue(key: string, text: string): unknown {
  return schemaOf(key).parse(JSON.parse(text))
}

function schemaOf(key: string): z.ZodType {
  const family = key.slice(0, key.indexOf(':') + 1) || key
  const owner = key.slice(family.length)
  if (Object.hasOwn(families, family)) return families[family as keyof typeof families]
  if (Object.hasOwn(ownedFamilies, family)) {
    return ownedFamilies[family as keyof typeof ownedFamilies](owner)
  }
  throw new TypeError(`The store keeps nothing under "${key}".`)
}

function isDistinct<Item>(items: Item[], keyOf: (item: Item) => string) {
  return new Set(items.map(keyOf)).size === items.length
}
