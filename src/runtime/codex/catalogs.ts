/*
 * Turns the app-server's lists of models, skills and limits into the entries that the catalogs and
 * the usage display hold. Models and skills come as unknown values and are read one by one, so
 * that an odd one is skipped and the others stay. The finished entries are then checked against
 * the catalog's own schemas before the lists are cut to length.
 */
import * as z from 'zod'
import { cutText } from '../../shared/memory/cutText.ts'
import {
  type ModelCatalogEntry,
  modelCatalogEntrySchema,
  type SkillCatalogEntry,
  skillCatalogEntrySchema,
  type UsageWindow,
} from '../../shared/records/runtimeStatus.ts'
import { formatModelDisplayName } from '../../shared/runtime/formatModelDisplayName.ts'
import type { UsageLimit } from './appServerMessages.ts'
import type { Skill } from './turnInput.ts'

const modelSchema = z.object({
  id: z.string(),
  model: z.string(),
  displayName: z.string(),
  description: z.string().nullish(),
  hidden: z.boolean().nullish(),
  supportedReasoningEfforts: z
    .array(z.object({ reasoningEffort: z.string(), description: z.string().nullish() }))
    .nullish(),
})

const skillSchema = z.object({
  name: z.string().min(1),
  path: z.string(),
  description: z.string().nullish(),
  enabled: z.boolean(),
})

/** The models that the user may choose. One that the catalog has no room for is left out. */
export function modelEntries(listed: readonly unknown[]): ModelCatalogEntry[] {
  // Hidden and refused models go before the cut, so they take up none of the 100 places. The order
  // of the list is kept, and a reasoning option's rank is its position, from 0.
  return readEach(modelSchema, listed)
    .filter(({ hidden }) => !hidden)
    .map(({ id, model, displayName, description, supportedReasoningEfforts }) => ({
      id,
      resolvedId: model,
      displayName: formatModelDisplayName('openai', displayName, id, model),
      description: described(description, 300, displayName),
      reasoningOptions: (supportedReasoningEfforts ?? []).map((effort, rank) => ({
        id: effort.reasoningEffort,
        displayName: effort.reasoningEffort,
        description: described(effort.description, 240, effort.reasoningEffort),
        rank,
      })),
    }))
    .filter((entry) => modelCatalogEntrySchema.safeParse(entry).success)
    .slice(0, 100)
}

/** The skills that can be used; of several with one name, the first. */
export function skillEntries(listed: readonly unknown[]) {
  const skills = new Map<string, Skill>()
  const entries: SkillCatalogEntry[] = []
  for (const { name, path, description, enabled } of readEach(skillSchema, listed)) {
    // A disabled skill doesn't claim its name: an enabled one further down the list can still have
    // it.
    if (!enabled || skills.has(name)) continue
    skills.set(name, { name, path })
    entries.push({
      id: name,
      displayName: name,
      description: cutText((description ?? '').trim(), 500),
      argumentHint: '',
      aliases: [],
    })
  }
  // Only the shown entries are checked and cut to 500. The map keeps each enabled skill, even one
  // that is not shown.
  const shown = entries.filter((entry) => skillCatalogEntrySchema.safeParse(entry).success)
  return { skills, entries: shown.slice(0, 500) }
}

/** How much of the user's allowance is used. */
export function usageWindows(limits: Record<string, UsageLimit>): UsageWindow[] {
  // Each limit gives up to two windows; one that is missing or null gives none.
  return Object.entries(limits).flatMap(([limitId, limit]) =>
    (['primary', 'secondary'] as const).flatMap((kind) => {
      const window = limit[kind]
      if (!window) return []
      // The share is held between 0 and 100, so 104 becomes 100. The reset time comes in seconds
      // and `Date` takes milliseconds; null, missing or 0 gives null.
      const { usedPercent, windowDurationMins, resetsAt } = window
      return [
        {
          id: `${limitId}-${kind}`,
          label: usageWindowLabel(limit.limitName ?? limitId, windowDurationMins ?? 0, kind),
          scope: 'account' as const,
          utilization: Math.min(Math.max(usedPercent, 0), 100),
          resetsAt: resetsAt ? new Date(resetsAt * 1000).toISOString() : null,
          primary: limitId === 'codex' && kind === 'primary',
        },
      ]
    }),
  )
}

function usageWindowLabel(name: string, minutes: number, kind: 'primary' | 'secondary') {
  const limit = name.trim()
  const label = windowName(minutes, kind)
  // The name `codex`, in any case, adds nothing and is left out: with 300 minutes it gives "5-hour
  // limit", while a limit named "Extra" gives "Extra · 5-hour limit".
  return limit === '' || limit.toLowerCase() === 'codex' ? label : `${limit} · ${label}`
}

function windowName(minutes: number, kind: 'primary' | 'secondary') {
  // Goes first, since 10080 minutes would otherwise read "168-hour limit".
  if (minutes === 7 * 24 * 60) return 'Weekly limit'
  // A window without a length arrives here as 0.
  if (minutes <= 0) return kind === 'primary' ? 'Usage limit' : 'Additional limit'
  // Only whole hours are told in hours: 1440 gives "24-hour limit", 90 gives "90-minute limit".
  return minutes % 60 === 0 ? `${minutes / 60}-hour limit` : `${minutes}-minute limit`
}

function described(description: string | null | undefined, length: number, name: string) {
  // `||` and not `??`: a blank description is an empty string by now and must give way to the
  // name, too.
  return cutText((description ?? '').trim(), length) || name
}

function readEach<Schema extends z.ZodType>(schema: Schema, listed: readonly unknown[]) {
  return listed.flatMap((entry): z.infer<Schema>[] => {
    const { success, data } = schema.safeParse(entry)
    return success ? [data] : []
  })
}
