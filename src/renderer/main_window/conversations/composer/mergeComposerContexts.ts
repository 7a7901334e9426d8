import type { ContextAttachment } from '../../../../shared/records/runProfiles.ts'

export const mostContexts = 10

export const contextKey = ({ kind, id }: ContextAttachment) => `${kind}:${id}`

/** Adds attachments to a message. One that is there already is replaced in its place. */
export function mergeComposerContexts(
  known: readonly ContextAttachment[],
  added: readonly ContextAttachment[],
) {
  const all = new Map([...known, ...added].map((context) => [contextKey(context), context]))
  const merged = [...all.values()]
  return { contexts: merged.slice(0, mostContexts), leftOut: merged.slice(mostContexts) }
}

export const isFull = (contexts: readonly ContextAttachment[]) => contexts.length >= mostContexts
