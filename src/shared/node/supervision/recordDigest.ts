import { sha256Hex } from '../sha256Hex.ts'

/**
 * The identity of a parsed record. Proofs are stored under it: a record whose schema gains a field
 * must leave it out where it is absent, or the proofs of earlier versions can't be found any more.
 */
export function recordDigest(record: object) {
  return sha256Hex(JSON.stringify(record))
}
