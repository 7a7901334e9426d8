import * as z from 'zod'
import { backupManifestSchema, backupProgressSchema } from '../records/backups.ts'
import { offsetDateTimeSchema, recordIdSchema } from '../records/scalars.ts'
import { cancelled, chosenPath, event, request } from './channel.ts'

const folderPath = z.string().min(1)
/** The window chooses the id, to follow and to cancel the operation by it. */
const operation = z.object({ operationId: recordIdSchema })
const copyRequest = operation.extend({ destination: folderPath })

export const backupChannels = {
  'backup.chooseDestination': request(
    z.object({
      /** Restore: the backup to restore from. */
      kind: z.enum(['full-workspace', 'memory-export', 'restore', 'restore-destination']),
    }),
    chosenPath,
  ),
  'backup.create': request(copyRequest, backupManifestSchema),
  'backup.memoryExport': request(copyRequest, backupManifestSchema),
  'backup.restore': request(
    copyRequest.extend({ source: folderPath }),
    z.object({
      restored: z.literal(true),
      /** What routines did after this time is forgotten. Null when the backup has nothing of them. */
      routinesFrom: offsetDateTimeSchema.nullable(),
    }),
  ),
  'backup.cancel': request(operation, cancelled),

  'backup.progress': event(backupProgressSchema),
}
