import { cutText } from '../../shared/memory/cutText.ts'

/** A model's text without control characters; nothing when nothing is left. */
export function cleanBriefingText(value: unknown, longest: number) {
  if (typeof value !== 'string') return undefined
  const text = value
    .normalize('NFKC')
    .replace(/[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f]/g, '')
    .trim()
  return cutText(text, longest).trim() || undefined
}

export function cleanBriefingTexts(value: unknown, most: number, longest: number) {
  if (!Array.isArray(value)) return []
  return value
    .map((item) => cleanBriefingText(item, longest))
    .filter((text) => text !== undefined)
    .slice(0, most)
}

/** Several reasons as one text for the user. */
export function joinReasons(reasons: readonly (string | null | undefined)[]) {
  return cleanBriefingText(reasons.filter(Boolean).join(' '), 500) ?? null
}
