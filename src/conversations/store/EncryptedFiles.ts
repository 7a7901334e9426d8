import { readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { DesktopEncryption, TextCipher } from '../../platform/Desktop.ts'
import { ifPresent } from '../../shared/errors/ifPresent.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { writeFileAtomically } from '../../shared/node/storage/writeFileAtomically.ts'

type Unlock = () => Promise<TextCipher>

/** The one way to the key of all encrypted files, which lie in these folders. */
export function unlockFor(encryption: DesktopEncryption, folders: string[]): Unlock {
  return () =>
    encryption.unlock(async () => {
      for (const folder of folders) if (await holdsEncryptedFile(folder)) return false
      return true
    })
}

/** Reads and writes records that nobody else on this computer can read. */
export class EncryptedFiles {
  #unlock: Unlock
  #purpose: string

  /** The purpose ends the sentence that tells the user what doesn't work without a key. */
  constructor(unlock: Unlock, purpose: string) {
    this.#unlock = unlock
    this.#purpose = purpose
  }

  /** Fails while there is no key, which can take as long as the user lets a password prompt wait. */
  async unlock() {
    try {
      return await this.#unlock()
    } catch (cause) {
      const { message, detail } = cause as ProductError
      const refusal = `OS-backed encryption is not available for ${this.#purpose}`
      throw new ProductError('runtime-unavailable', `${refusal}. ${message}`, detail, { cause })
    }
  }

  /**
   * The record in a file, not yet checked; nothing while there is no file. Whoever has read the file
   * already gives what was `found`.
   */
  async read(path: string, found?: Buffer): Promise<unknown> {
    const cipher = await this.unlock()
    const bytes = found ?? (await ifPresent(readFile(path)))
    return bytes && JSON.parse(cipher.decrypt(bytes))
  }

  async write(path: string, record: unknown) {
    const cipher = await this.unlock()
    await writeFileAtomically(path, cipher.encrypt(JSON.stringify(record)))
  }
}

async function holdsEncryptedFile(folder: string): Promise<boolean> {
  const entries = (await ifPresent(readdir(folder, { withFileTypes: true }))) ?? []
  if (entries.some((entry) => entry.isFile() && entry.name.endsWith('.enc'))) return true
  for (const entry of entries) {
    if (entry.isDirectory() && (await holdsEncryptedFile(join(folder, entry.name)))) return true
  }
  return false
}
