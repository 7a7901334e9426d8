/*
 * Describes how a workspace is found, opened, created and changed, along with its time zone and
 * communication style. Opening, creating, reorganizing and renaming answer with the manifest, so a
 * caller need not ask for it afterwards. What a new page asks first, the current workspace, is in
 * startChannels.
 */
import * as z from 'zod'
import { memoryCollectionSchema } from '../memory/memoryDocument.ts'
import {
  communicationPreviewSchema,
  communicationSnapshotSchema,
  communicationStyleSchema,
} from '../records/communication.ts'
import { agentDisplayNameSchema, recordIdSchema } from '../records/scalars.ts'
import { onboardingIdentitySchema, workspaceInspectionSchema } from '../records/setupJourney.ts'
import { timezonePreferenceSchema, timezoneStateSchema } from '../records/timezones.ts'
import { workspaceEventSchema, workspaceProblemsSchema } from '../records/workspaceEvents.ts'
import { knownManifestSchema, workspaceLocationStateSchema } from '../records/workspaceManifest.ts'
import { cancelled, chosenPath, event, nothing, request } from './channel.ts'

/**
 * Taken as given for inspecting and creating, including spaces at either end.
 */
const folderPath = z.string().min(1)
/**
 * Trimming comes before the length check, so a path of spaces alone becomes empty and is refused.
 * In the other order it would pass and arrive as an empty path.
 */
const trimmedFolderPath = z.string().trim().min(1)

/**
 * Opening needs the workspace id besides the path. The caller chooses the id of a communication
 * preview, so it can cancel the preview before any answer has come. At least one collection must
 * remain in an organization update, and 50 is the most.
 */
export const workspaceChannels = {
  'workspace.problems': request(nothing, workspaceProblemsSchema),
  'workspace.problems.changed': event(workspaceProblemsSchema),
  'workspace.choose': request(z.object({ mode: z.enum(['create', 'open']) }), chosenPath),
  'workspace.inspect': request(z.object({ path: folderPath }), workspaceInspectionSchema),
  'workspace.checkLocation': request(
    z.object({ path: trimmedFolderPath }),
    workspaceLocationStateSchema,
  ),
  'workspace.open': request(
    z.strictObject({ path: trimmedFolderPath, workspaceId: recordIdSchema }),
    knownManifestSchema,
  ),
  'workspace.create': request(
    z.object({ path: folderPath, personalization: onboardingIdentitySchema }),
    knownManifestSchema,
  ),
  'workspace.organization.update': request(
    z.object({ collections: z.array(memoryCollectionSchema).min(1).max(50) }),
    knownManifestSchema,
  ),
  /** Renames the assistant. */
  'workspace.identity.update': request(
    z.object({ tavrinName: agentDisplayNameSchema }),
    knownManifestSchema,
  ),
  'workspace.event': event(workspaceEventSchema),

  'workspace.timezone.get': request(nothing, timezoneStateSchema),
  'workspace.timezone.update': request(
    z.object({ preference: timezonePreferenceSchema }),
    timezoneStateSchema,
  ),
  'workspace.timezone.changed': event(timezoneStateSchema),

  'workspace.communication.get': request(nothing, communicationSnapshotSchema),
  'workspace.communication.update': request(
    z.object({ preferences: communicationStyleSchema, expectedRevision: z.string().min(1) }),
    communicationSnapshotSchema,
  ),
  /** Answers a sample request in the style that is being tried. */
  'workspace.communication.preview': request(
    z.object({ id: z.uuid(), preferences: communicationStyleSchema }),
    communicationPreviewSchema,
  ),
  'workspace.communication.preview.cancel': request(z.object({ id: z.uuid() }), cancelled),
}
