import { join } from 'node:path'
import * as z from 'zod'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { readRecordFile } from '../../shared/node/storage/readRecordFile.ts'
import { isMakerAddress } from './AccountServiceClient.ts'

/** Where the maker's service is, and what this installation shows to it. */
const makerSettingsSchema = z.strictObject({
  address: z.string().refine(isMakerAddress, 'The account service requires HTTPS.'),
  accountId: z.string().min(1),
  token: z.string().min(1),
})
export type MakerSettings = z.infer<typeof makerSettingsSchema>

/** Null without the file, which nothing here creates: then the service is never contacted. */
export async function readMakerSettings(folder: string): Promise<MakerSettings | null> {
  try {
    return (await readRecordFile(join(folder, 'service.json'), makerSettingsSchema)) ?? null
  } catch (error) {
    diagnostics.capture('storage.failed', error, { stage: 'startup' })
    return null
  }
}
