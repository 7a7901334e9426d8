import { randomBytes } from 'node:crypto'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { DesktopEncryption } from '../../src/platform/Desktop.ts'
import { makeCipher } from '../../src/platform/system/encryption.ts'

/**
 * The key lies in a file beside the invented conversations: whoever tries the application out may have
 * no key store, and shouldn't find a key of ours in it.
 */
export function trialEncryption(userData: string): DesktopEncryption {
  return {
    async unlock() {
      const file = join(userData, 'trial.key')
      if (!existsSync(file)) writeFileSync(file, randomBytes(32), { mode: 0o600 })
      return makeCipher(readFileSync(file))
    },
  }
}
