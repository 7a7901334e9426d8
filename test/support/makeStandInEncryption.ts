import { randomBytes } from 'node:crypto'
import type { DesktopEncryption } from '../../src/platform/Desktop.ts'
import { makeCipher } from '../../src/platform/system/encryption.ts'
import { ProductError } from '../../src/shared/errors/ProductError.ts'

/** Encryption whose key store is in memory and fails as a test orders. */
export function makeStandInEncryption() {
  const keyStore = {
    state: 'open' as 'open' | 'locked' | 'unavailable',
    /** Null until something is encrypted; set to null, it is lost. */
    key: null as Buffer | null,
  }
  const encryption: DesktopEncryption = {
    async unlock(mayCreateKey) {
      if (keyStore.state !== 'open') throw refusal(keyStore.state)
      if (!keyStore.key && !(await mayCreateKey())) throw refusal('lost')
      keyStore.key ??= randomBytes(32)
      return makeCipher(keyStore.key)
    },
  }
  return { encryption, keyStore }
}

function refusal(reason: string) {
  return new ProductError('runtime-unavailable', `The key store is ${reason}.`, { reason })
}
