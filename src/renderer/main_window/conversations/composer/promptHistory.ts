/** Where the user is among the earlier texts. */
interface PromptHistoryNavigation {
  /** Null while the user writes. */
  index: number | null
  /** What stood in the field before. */
  draft: string
}

export const notWalking: PromptHistoryNavigation = { index: null, draft: '' }

/** The history holds the oldest text first. */
export function appendPromptHistory(history: readonly string[], text: string, limit = 100) {
  const isNews = text.trim() !== '' && text !== history.at(-1)
  return [...history, ...(isNews ? [text] : [])].slice(-Math.max(1, Math.trunc(limit)))
}

/** Whether an arrow key shows another text, or only moves the caret. */
export function promptHistoryKeyApplies(
  text: string,
  selectionStart: number,
  selectionEnd: number,
  direction: 'older' | 'newer',
  { index }: PromptHistoryNavigation,
) {
  if (index !== null) return true
  const isOnFirstLine = !text.slice(0, selectionStart).includes('\n')
  return direction === 'older' && selectionStart === selectionEnd && isOnFirstLine
}

export function navigatePromptHistory(
  history: readonly string[],
  text: string,
  { index, draft }: PromptHistoryNavigation,
  direction: 'older' | 'newer',
): { value: string; navigation: PromptHistoryNavigation } | null {
  const isWalking = index !== null
  if (history.length === 0 || (direction === 'newer' && !isWalking)) return null
  const next = (index ?? history.length) + (direction === 'older' ? -1 : 1)
  if (next >= history.length) return { value: draft, navigation: notWalking }
  const shown = Math.max(0, next)
  return {
    value: history[shown]!,
    navigation: { index: shown, draft: isWalking ? draft : text },
  }
}
