import * as z from 'zod'
import { asMap } from '../../shared/asMap.ts'
import { conversationLibraryPreferencesSchema } from '../../shared/records/conversationArrangement.ts'
import { dashboardSchema } from '../../shared/records/dashboard.ts'
import { externalAccountPreferencesSchema } from '../../shared/records/externalAccounts.ts'
import { legalAcceptanceSchema } from '../../shared/records/legal.ts'
import { runProfileSchema } from '../../shared/records/runProfiles.ts'
import { countSchema, hexDigestSchema, utcDateTimeSchema } from '../../shared/records/scalars.ts'
import { appearanceSchema, themeFamilySchema } from '../../shared/records/windowSettings.ts'

const backgroundOperationSettingsSchema = z.object({
  startAtLogin: z.boolean(),
  routinesPaused: z.boolean().default(false),
})
export type BackgroundOperationSettings = z.infer<typeof backgroundOperationSettingsSchema>

const selectedAccountSchema = z.object({
  accountScope: z.string().min(1),
  selectedAt: utcDateTimeSchema,
})

const mapOf = <T extends z.ZodType>(value: T) => z.record(z.string(), value)
const profilesByWorkspace = mapOf(runProfileSchema).default({})

/** The application's settings, in the order in which the file holds them. */
export const appSettingsSchema = z.object({
  activeWorkspacePath: z.string().nullable(),
  /** Those opened last come first. */
  knownWorkspacePaths: z.array(z.string()),
  themeFamily: themeFamilySchema,
  appearance: appearanceSchema,
  backgroundOperation: backgroundOperationSettingsSchema.default({
    startAtLogin: false,
    routinesPaused: false,
  }),
  onboardingStep: countSchema,
  onboardingComplete: z.boolean(),
  claudeExecutablePath: z.string().nullable(),
  /** By provider. */
  runtimeExecutablePaths: mapOf(z.string().nullable()).default({}),
  /** By provider and connection. */
  selectedRuntimeAccounts: mapOf(mapOf(selectedAccountSchema)).default({}),
  /** By provider and connection. Checked when used: a damaged one blocks only its connection. */
  runtimeAccountChanges: mapOf(mapOf(z.unknown())).default({}),
  selectedRuntimeProviderId: z.string().default('anthropic'),
  aiDefaultProfiles: profilesByWorkspace,
  backgroundProfiles: profilesByWorkspace,
  conversationProfiles: profilesByWorkspace,
  conversationLibraryPreferences: conversationLibraryPreferencesSchema.default({
    lastActivity: 'any',
    groupBy: 'date',
    sort: 'recent',
    readState: 'all',
  }),
  /** By workspace and dashboard. */
  dashboardsByWorkspace: mapOf(mapOf(dashboardSchema)).default({}),
  externalAccountPreferencesByWorkspace: mapOf(externalAccountPreferencesSchema).default({}),
  legalAcceptance: legalAcceptanceSchema.nullable().default(null),
  /** Digests of the rights that the user has set in workspaces; null before there were any. */
  ownRights: z.array(hexDigestSchema).nullable().default(null),
  schemaVersion: z.literal(4),
})
export type AppSettings = z.infer<typeof appSettingsSchema>

export const defaultSettings = () =>
  appSettingsSchema.parse({
    activeWorkspacePath: null,
    knownWorkspacePaths: [],
    themeFamily: 'cartography',
    appearance: 'system',
    onboardingStep: 0,
    onboardingComplete: false,
    claudeExecutablePath: null,
    schemaVersion: 4,
  })

/** What a file may hold: any version so far, and damage that costs no more than its own entry. */
const storedSettingsSchema = appSettingsSchema.extend({
  dashboardsByWorkspace: z.unknown().default({}).transform(validDashboards),
  externalAccountPreferencesByWorkspace: z.unknown().default({}).transform(validAccountPreferences),
  legalAcceptance: appSettingsSchema.shape.legalAcceptance.catch(null),
  schemaVersion: z.literal([1, 2, 3, 4]),
})

/** The fields that came after the first version, with the version that brought them. */
const laterFields = {
  dashboardsByWorkspace: 2,
  externalAccountPreferencesByWorkspace: 3,
  legalAcceptance: 4,
}

/** Reads the text of a settings file of any version. */
export function parseSettings(text: string): AppSettings {
  const stored = storedSettingsSchema.parse(JSON.parse(text))
  const empty = defaultSettings()
  const unknownThen = Object.entries(laterFields)
    .filter(([, version]) => version > stored.schemaVersion)
    .map(([field]) => [field, empty[field as keyof typeof laterFields]])
  return { ...stored, ...Object.fromEntries(unknownThen), schemaVersion: 4 }
}

function validDashboards(byWorkspace: unknown) {
  const workspaces = entriesOf(byWorkspace).map(([workspaceId, dashboards]) => {
    const valid = entriesOf(dashboards).flatMap(([id, value]) => {
      const { data } = dashboardSchema.safeParse(value)
      return data?.dashboardId === id ? [[id, data] as const] : []
    })
    return [workspaceId, Object.fromEntries(valid)] as const
  })
  return Object.fromEntries(workspaces.filter(([, valid]) => Object.keys(valid).length > 0))
}

function validAccountPreferences(byWorkspace: unknown) {
  const valid = entriesOf(byWorkspace).flatMap(([workspaceId, value]) => {
    const { data } = externalAccountPreferencesSchema.safeParse(value)
    return data?.workspaceId === workspaceId ? [[workspaceId, data] as const] : []
  })
  return Object.fromEntries(valid)
}

function entriesOf(map: unknown) {
  return Object.entries(asMap(map) ?? {})
}
