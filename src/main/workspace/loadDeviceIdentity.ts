import { randomUUID } from 'node:crypto'
import { link, mkdir, open, readFile, rm } from 'node:fs/promises'
import { dirname } from 'node:path'
import * as z from 'zod'
import { systemErrorCode } from '../../shared/errors/storageErrors.ts'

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

  await mkdir(dirname(file), { recursive: true })
  const temporary = `${file}.${randomUUID()}.tmp`
  try {
    await writeNewFile(temporary, `${JSON.stringify({ deviceKey: deviceKey.data })}\n`)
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
  let text: string
  try {
    text = await readFile(file, 'utf8')
  } catch (error) {
    if (systemErrorCode(error) === 'ENOENT') return undefined
    throw error
  }
  try {
    return deviceIdentitySchema.parse(JSON.parse(text)).deviceKey
  } catch (cause) {
    throw new Error('Invalid local device identity', { cause })
  }
}

async function writeNewFile(path: string, text: string) {
  const file = await open(path, 'wx', 0o600)
  try {
    await file.writeFile(text)
    await file.sync()
  } finally {
    await file.close()
  }
}

function ignoreExisting(error: unknown) {
  if (systemErrorCode(error) !== 'EEXIST') throw error
}
