import { createHash } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import * as z from 'zod'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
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
      : await digestOf(path)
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

/** The model is too large to be held in memory. */
async function digestOf(path: string) {
  const hash = createHash('sha256')
  await pipeline(createReadStream(path, { highWaterMark: 1024 * 1024 }), hash)
  return hash.digest('hex')
}
