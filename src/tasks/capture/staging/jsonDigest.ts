import { sha256Hex } from '../../../shared/node/sha256Hex.ts'

/** Names what is saved in stages; also texts count as JSON. */
export function jsonDigest(value: unknown) {
  return sha256Hex(JSON.stringify(value))
}
