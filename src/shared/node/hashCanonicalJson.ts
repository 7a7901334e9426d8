import { sha256Hex } from './sha256Hex.ts'

/** The same for values that differ only in the order in which their members were written. */
export function hashCanonicalJson(value: unknown) {
  return sha256Hex(canonicalJson(value))
}

function canonicalJson(value: unknown): string {
  return JSON.stringify(value, (_, member) =>
    typeof member === 'object' && member !== null && !Array.isArray(member)
      ? Object.fromEntries(
          Object.keys(member)
            .sort()
            .map((name) => [name, member[name]]),
        )
      : member,
  )
}
