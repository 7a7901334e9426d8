/*
 * Describes a workspace's manifest and the states that a chosen location can be in. Each folder
 * path is checked by itself first, and the manifest schema then compares the folders with each
 * other. The plain fields are kept apart from that comparison, so the window's variant, which
 * extends them, skips it along with the time zone check.
 */
import * as z from 'zod'
import { memoryCollectionSchema } from '../memory/memoryDocument.ts'
import { libraryRoot, memoryRoot, sourceMemoryFolder } from '../memory/workspaceLayout.ts'
import { agentDisplayNameSchema, offsetDateTimeSchema, recordIdSchema } from './scalars.ts'
import { timezonePreferenceSchema } from './timezones.ts'

/** A folder relative to the memory root, safe on every platform. */
export const memoryFolderPathSchema = z
  .string()
  .trim()
  .min(1)
  .max(500)
  .refine(
    (path) =>
      !/^(?:[\\/]|[a-z]:)/i.test(path) &&
      path.split(/[\\/]/).every((segment) => segment && !/[<>:|?*"\0]|[. ]$/.test(segment)),
    'Memory folders must be safe logical paths relative to vault.',
  )

/**
 * The literal versions and roots refuse a manifest that has any other value there.
 */
const fieldsSchema = z.object({
  schemaVersion: z.literal(1),
  organizationVersion: z.literal(2),
  workspaceId: recordIdSchema,
  displayName: z.string().min(1).max(200),
  /** The name of the assistant. */
  tavrinName: agentDisplayNameSchema,
  timezone: timezonePreferenceSchema,
  protocolVersion: z.string().min(1),
  storageClassification: z.enum(['local', 'materialized-cloud']),
  memoryRoot: z.literal(memoryRoot),
  libraryRoot: z.literal(libraryRoot),
  sourceMemoryFolder: z.literal(sourceMemoryFolder),
  folders: z.object({
    instructions: memoryFolderPathSchema,
    people: memoryFolderPathSchema,
    projects: memoryFolderPathSchema,
    meetings: memoryFolderPathSchema,
    journal: memoryFolderPathSchema,
    notes: memoryFolderPathSchema,
  }),
  collections: z.array(memoryCollectionSchema).min(1).max(50),
  createdAt: offsetDateTimeSchema,
  updatedAt: offsetDateTimeSchema,
})

export const workspaceManifestSchema = fieldsSchema.superRefine(
  ({ folders, sourceMemoryFolder }, context) => {
    // Separators and case are evened out, so 'People' and 'people\team' are seen to overlap. The
    // fixed locale gives the same answer whatever the system's language.
    const places = Object.entries({ ...folders, sourceMemoryFolder }).map(
      ([key, folder]) => [key, folder.replaceAll('\\', '/').toLocaleLowerCase('en-US')] as const,
    )
    for (const [index, [key, folder]] of places.entries()) {
      // Looking only at later folders reports each pair once.
      for (const [laterKey, later] of places.slice(index + 1)) {
        // The added slash compares whole segments: 'peoples/' does not start with 'people/',
        // though 'peoples' starts with 'people'. Equal folders overlap too.
        if (!`${folder}/`.startsWith(`${later}/`) && !`${later}/`.startsWith(`${folder}/`)) continue
        const message = `Memory folders cannot overlap ${laterKey}.`
        // The source folder is last in the list and so never the earlier of a pair; the path
        // therefore always names a field of folders.
        context.addIssue({ code: 'custom', path: ['folders', key], message })
      }
    }
  },
)
export type WorkspaceManifest = z.infer<typeof workspaceManifestSchema>

/**
 * As the main process tells the window, which needs not check it again: to ask whether a time zone
 * exists is slow, and every page would begin with it.
 */
export const knownManifestSchema = fieldsSchema.extend({ timezone: z.string() })

/** What a location holds that the user chose for a workspace. */
export const workspaceLocationStateSchema = z.discriminatedUnion('state', [
  z.object({ state: z.literal('new'), path: z.string() }),
  z.object({ state: z.literal('existing'), path: z.string(), manifest: knownManifestSchema }),
  z.object({ state: z.literal('occupied'), path: z.string(), message: z.string() }),
  z.object({ state: z.literal('unavailable'), path: z.string(), message: z.string() }),
])
export type WorkspaceLocationState = z.infer<typeof workspaceLocationStateSchema>
