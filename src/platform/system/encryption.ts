import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { DesktopEncryption, TextCipher } from '../Desktop.ts'

const algorithm = 'aes-256-gcm'
const keyLength = 32
const nonceLength = 12
const tagLength = 16

// The user who has sent the password prompt away must not get it back with every list and read mark.
const pauseAfterRefusal = 30_000

/** Keeps one random key in the system's key store, under the application's name. */
export function createEncryption(applicationName: () => string): DesktopEncryption {
  let opening: Promise<TextCipher> | undefined
  return {
    unlock(mayCreateKey) {
      opening ??= readKey(applicationName(), mayCreateKey).then(makeCipher, (error) => {
        setTimeout(() => {
          opening = undefined
        }, pauseAfterRefusal).unref()
        throw error
      })
      return opening
    },
  }
}

async function readKey(applicationName: string, mayCreateKey: () => Promise<boolean>) {
  const entry = await openEntry(applicationName)
  const stored = await entry.getSecret().catch((cause) => {
    throw new ProductError(
      'runtime-unavailable',
      "The system's key store is locked. Unlock it and try again.",
      { reason: 'locked' },
      { cause },
    )
  })
  if (stored?.length === keyLength) return Buffer.from(stored)
  // With a new key, nothing that the old one has encrypted could ever be read again.
  if (stored || !(await mayCreateKey())) {
    throw new ProductError(
      'runtime-unavailable',
      "The system's key store no longer holds the key of the saved data.",
      { reason: 'lost' },
    )
  }
  const key = randomBytes(keyLength)
  await entry.setSecret(key).catch(refuseStore)
  return key
}

async function openEntry(applicationName: string) {
  // Loaded late, since the library is native code that no start should wait for.
  const { AsyncEntry } = await import('@napi-rs/keyring')
  if (process.platform === 'linux') await assertAwake()
  try {
    // Without this choice it would fall back on the kernel's key ring, which forgets at a restart.
    return new AsyncEntry(applicationName, 'encryption', { linux: { store: 'secret-service' } })
  } catch (error) {
    return refuseStore(error)
  }
}

/** The library would stop the whole application until a desktop that hangs answers. */
async function assertAwake() {
  const { isAwake } = await import('./joinSessionBus.ts')
  if (await isAwake('org.freedesktop.secrets')) return
  refuseStore(new Error('The Secret Service does not answer.'))
}

function refuseStore(cause: unknown): never {
  throw new ProductError(
    'runtime-unavailable',
    'This computer has no key store that can be used.',
    { reason: 'unavailable' },
    { cause },
  )
}

/** The nonce and the seal come first, then the text. */
export function makeCipher(key: Buffer): TextCipher {
  return {
    encrypt(text) {
      const nonce = randomBytes(nonceLength)
      const cipher = createCipheriv(algorithm, key, nonce)
      const encrypted = cipher.update(text, 'utf8')
      cipher.final()
      return Buffer.concat([nonce, cipher.getAuthTag(), encrypted])
    },
    decrypt(bytes) {
      const textStart = nonceLength + tagLength
      const decipher = createDecipheriv(algorithm, key, bytes.subarray(0, nonceLength), {
        authTagLength: tagLength,
      })
      decipher.setAuthTag(bytes.subarray(nonceLength, textStart))
      const text = decipher.update(bytes.subarray(textStart))
      decipher.final()
      return text.toString('utf8')
    },
  }
}
