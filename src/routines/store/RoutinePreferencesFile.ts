/*
 * Reads routine settings from a JSON file under the workspace folder, with a separate file for
 * each device key, and gives back those that belong to one workspace.
 */
import { join } from 'node:path'
import * as z from 'zod'
import { productFolder } from '../../shared/memory/workspaceLayout.ts'
import { readRecordFile } from '../../shared/node/storage/readRecordFile.ts'
import { routinePreferenceSchema } from '../../shared/records/routines.ts'

const fileSchema = z.object({
  schemaVersion: z.literal(2),
  preferences: z.array(routinePreferenceSchema),
})

/** The settings with which a workspace begins on this computer. Nothing writes them any more. */
export class RoutinePreferencesFile {
  #path: string

  constructor(workspace: string, deviceKey: string) {
    this.#path = join(workspace, productFolder, 'routines', 'v2', deviceKey, 'preferences.json')
  }

  async read(workspaceId: string) {
    const file = await readRecordFile(this.#path, fileSchema)
    // When `readRecordFile` yields no file, the answer is an empty list and not undefined.
    return file?.preferences.filter((preference) => preference.workspaceId === workspaceId) ?? []
  }
}
