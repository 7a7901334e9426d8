import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import * as z from 'zod'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import { hashFile } from '../../shared/node/storage/copyFile.ts'
import { hexDigestSchema } from '../../shared/records/scalars.ts'
import { signingInvariantImage } from './signingInvariantImage.ts'

const manifestSchema = z.object({
  version: z.literal(1),
  /** The programs were signed after the manifest was made. */
  windowsSigningInvariant: z.boolean().optional(),
  /** Digests by path. */
  resources: z.record(z.string(), hexDigestSchema),
})

/**
 * The programs that turn speech into text, and their model. Each is compared with its digest before
 * every use, so that a damaged or replaced one never runs.
 */
export async function verifyMediaPrograms(root: string) {
  const { resources, windowsSigningInvariant } = manifestSchema.parse(
    JSON.parse(await readFile(join(root, 'manifest.json'), 'utf8')),
  )
  const { platform, arch } = process
  const suffix = platform === 'win32' ? '.exe' : ''
  const verify = async (name: string) => {
    const key = `${platform}-${arch}/${name}`
    const path = join(root, key)
    const isSigned = windowsSigningInvariant && name.endsWith('.exe')
    const digest = isSigned
      ? sha256Hex(signingInvariantImage(await readFile(path)))
      : (await hashFile(path)).sha256
    if (digest === resources[key]) return path
    const message = `Packaged media resource failed verification: ${key}`
    throw new ProductError('runtime-unavailable', message)
  }
  const [converter, recogniser, model] = await Promise.all([
    verify(`ffmpeg${suffix}`),
    verify(`whisper-cli${suffix}`),
    verify('ggml-base.bin'),
  ])
  return { converter, recogniser, model }
}
