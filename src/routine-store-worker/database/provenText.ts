import { sha256Hex } from '../../shared/node/sha256Hex.ts'

/**
 * What counts of a record that is kept twice: whichever text has the digest. Two equal texts prove each
 * other, so that damage in the digest alone costs nothing.
 */
export function provenText(text: unknown, copy: unknown, digest: unknown) {
  const texts = [text, copy].filter((one) => typeof one === 'string')
  const intact = texts.find((one) => sha256Hex(one) === digest)
  return intact ?? (text === copy ? texts[0] : undefined)
}
