import { randomUUID } from 'node:crypto'
import { link, rm } from 'node:fs/promises'
import * as z from 'zod'
import { systemErrorCode } from '../../shared/errors/storageErrors.ts'
import { readRecordFile } from '../../shared/node/storage/readRecordFile.ts'
import { writeFileAtomically } from '../../shared/node/storage/writeFileAtomically.ts'

const deviceKeySchema = z.string().regex(/^[0-9a-f]{16}$/)
const deviceIdentitySchema = z.object({ deviceKey: deviceKeySchema })

/**
 * The lasting key of this computer, by which its own folders in a shared workspace are told from
 * those of others. A damaged file is never replaced: a new key would orphan those folders.
 */
export async function loadDeviceIdentity(file: string, initialKey: () => string) {
  const existing = await readIdentity(file)
  if (existing) return existing
  const deviceKey = deviceKeySchema.safeParse(initialKey())
  if (!deviceKey.success) throw new Error('Invalid initial device identity')

  const temporary = `${file}.${randomUUID()}.tmp`
  try {
    await writeFileAtomically(temporary, `${JSON.stringify({ deviceKey: deviceKey.data })}\n`)
    // Fails when another process was first, and shows either nothing or the whole file.
    await link(temporary, file).catch(ignoreExisting)
    const winner = await readIdentity(file)
    if (!winner) throw new Error('Invalid local device identity')
    return winner
  } finally {
    await rm(temporary, { force: true })
  }
}

async function readIdentity(file: string) {
  try {
    return (await readRecordFile(file, deviceIdentitySchema))?.deviceKey
  } catch (error) {
    if (systemErrorCode(error)) throw error
    throw new Error('Invalid local device identity', { cause: error })
  }
}

function ignoreExisting(error: unknown) {
  if (systemErrorCode(error) !== 'EEXIST') throw error
}
