/*
 * Walks any value, down through its parts and JSON held in strings, until one string yields the
 * quote in the source's own wording.
 */
import { findQuote } from '../../shared/findQuote.ts'
import { parseJson } from '../../shared/parseJson.ts'

const longestExcerpt = 2000

/** An excerpt in the very words of its source, which may be a text or whatever a connector answers. */
export function findExcerpt(source: unknown, excerpt: string): string | null {
  const waiting = [source]
  const seen = new Set<object>()
  while (waiting.length) {
    const value = waiting.pop()
    if (typeof value === 'string') {
      const found = findInText(value, excerpt)
      if (found) return found
      const inner = looksLikeJson(value) ? parseJson(value.trim()) : undefined
      if (typeof inner === 'object') waiting.push(inner)
    } else if (typeof value === 'object' && value !== null && !seen.has(value)) {
      seen.add(value)
      for (const part of Object.values(value)) waiting.push(part)
    }
  }
  return null
}

/**
 * An exact match may have any length; one from findQuote is dropped when empty or over 2000
 * characters.
 */
function findInText(text: string, excerpt: string) {
  if (text.includes(excerpt)) return excerpt
  const found = findQuote(text, excerpt)?.trim()
  return found && found.length <= longestExcerpt ? found : null
}

export function looksLikeJson(text: string) {
  // Testing only the last 100 characters keeps long runs of blanks from costing much backtracking.
  return /^\s*[[{]/.test(text) && /[\]}]\s*$/.test(text.slice(-100))
}
