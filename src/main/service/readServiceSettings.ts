import { join } from 'node:path'
import * as z from 'zod'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { readRecordFile } from '../../shared/node/storage/readRecordFile.ts'
import { isServiceAddress } from './AccountServiceClient.ts'

/** Where the maker's service is, and what this installation shows to it. */
const serviceSettingsSchema = z.strictObject({
  address: z.string().refine(isServiceAddress, 'The account service requires HTTPS.'),
  accountId: z.string().min(1),
  token: z.string().min(1),
})
export type ServiceSettings = z.infer<typeof serviceSettingsSchema>

/** Null without the file, which nothing here creates: then the service is never contacted. */
export async function readServiceSettings(folder: string): Promise<ServiceSettings | null> {
  try {
    return (await readRecordFile(join(folder, 'service.json'), serviceSettingsSchema)) ?? null
  } catch (error) {
    diagnostics.capture('storage.failed', error, { stage: 'startup' })
    return null
  }
}
