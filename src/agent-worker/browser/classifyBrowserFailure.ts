/*
 * Draws the error text out of a browser tool's result and sorts such a text into a failure kind by
 * its wording. The two steps are separate because an error can also arrive as plain text, without
 * a result around it.
 */
import { asMap } from '../../shared/asMap.ts'

export type BrowserFailureKind =
  | 'cancelled'
  | 'classification-failed'
  | 'target-unresolved'
  | 'disconnected'
  | 'permission-denied'
  | 'invalid-arguments'
  | 'unknown'

/** In order: the first that fits an error's text names its kind. */
const phrases: [BrowserFailureKind, RegExp][] = [
  ['classification-failed', /connector-write-disabled/i],
  [
    'target-unresolved',
    /no tab available|tab.{0,80}no longer exists|tab is not in.{0,40}tab group|couldn.t determine which page|tab not found|invalid tab id/is,
  ],
  [
    'disconnected',
    /not connected|disconnected|extension.{0,40}(?:not running|unavailable|not installed)|no connected browsers/is,
  ],
  [
    'permission-denied',
    /permission denied|access denied|not permitted|permission.{0,40}(?:required|denied)|not allowed to access/is,
  ],
  [
    'invalid-arguments',
    /invalid (?:input|argument|params)|required (?:field|parameter)|cannot be nested|cannot act on a page after navigating/i,
  ],
]

export function classifyBrowserFailure(error: string, interrupted: boolean): BrowserFailureKind {
  if (interrupted) return 'cancelled'
  // The patterns have no `g` flag, so `test` keeps no position between calls. "Permission denied:
  // connector-write-disabled" fits two entries and takes the earlier one.
  return phrases.find(([, phrase]) => phrase.test(error))?.[0] ?? 'unknown'
}

/** What an error result says; null for any other result. */
export function browserErrorText(result: unknown) {
  // Both spellings of the flag are accepted, but only a literal `true` counts.
  const { isError, is_error, content } = asMap(result) ?? {}
  if (isError !== true && is_error !== true) return null
  // `||` also replaces an empty string, so an error with only an image block still yields a text
  // and is not taken for a success.
  return contentText(content) || 'The browser tool returned an error result.'
}

/**
 * Blocks that are not text are skipped, and the rest are joined by line breaks.
 */
function contentText(content: unknown) {
  if (typeof content === 'string') return content
  if (!Array.isArray(content)) return ''
  return content
    .map((block) => asMap(block) ?? {})
    .flatMap(({ type, text }) => (type === 'text' && typeof text === 'string' ? [text] : []))
    .join('\n')
}
