import { createHash } from 'node:crypto'

/** The digest on which revisions, fingerprints and keys rest; a text counts as its UTF-8 bytes. */
export function sha256Hex(content: string | Uint8Array) {
  return createHash('sha256').update(content).digest('hex')
}
