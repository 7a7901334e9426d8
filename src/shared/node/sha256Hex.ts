import { hash } from 'node:crypto'

/** The digest on which revisions, fingerprints and keys rest; a text counts as its UTF-8 bytes. */
export function sha256Hex(content: string | Uint8Array) {
  return hash('sha256', content, 'hex')
}
