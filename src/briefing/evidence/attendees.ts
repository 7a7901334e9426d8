import { sha256Hex } from '../../shared/node/sha256Hex.ts'

/** By which the same people are found again, in whatever order and form they are written. */
export function attendeeKeys(attendees: readonly string[]) {
  return [...new Set(attendees.map(attendeeKey))].filter(Boolean).sort()
}

export function researchCacheKey(keys: readonly string[]) {
  return sha256Hex(keys.join('\0'))
}

function attendeeKey(attendee: string) {
  return attendee
    .normalize('NFKC')
    .toLowerCase()
    .replace(/[^\p{L}\p{M}\p{N}@.]+/gu, ' ')
    .trim()
}
