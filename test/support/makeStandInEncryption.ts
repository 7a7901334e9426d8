import { randomBytes } from 'node:crypto'
import type { DesktopEncryption } from '../../src/platform/Desktop.ts'
import { makeCipher } from '../../src/platform/system/encryption.ts'
import { ProductError } from '../../src/shared/errors/ProductError.ts'

interface StandInKeyStore {
  state: 'open' | 'locked' | 'unavailable'
  /** Null until something is encrypted; set to null, it is lost. */
  key: Buffer | null
}

const keyStores = new Map<string, StandInKeyStore>()

/**
 * Encryption whose key store is in memory and fails as a test orders. Like a real one it outlives the
 * application: the next start with the same user data finds it again.
 */
export function makeStandInEncryption(userData: string) {
  const keyStore: StandInKeyStore = keyStores.get(userData) ?? { state: 'open', key: null }
  keyStores.set(userData, keyStore)
  const encryption: DesktopEncryption = {
    async unlock(mayCreateKey) {
      if (keyStore.state !== 'open') throw refusal(keyStore.state)
      const mayCreate = keyStore.key !== null || (await mayCreateKey())
      // Another one who asked at the same time may have made it meanwhile.
      if (!keyStore.key && !mayCreate) throw refusal('lost')
      keyStore.key ??= randomBytes(32)
      return makeCipher(keyStore.key)
    },
  }
  return { encryption, keyStore }
}

function refusal(reason: string) {
  return new ProductError('runtime-unavailable', `The key store is ${reason}.`, { reason })
}
