/*
 * Filters tasks by the words of a query, comparing normalized texts that are kept for each task
 * object between searches.
 */
import type { StoredObligation } from '../../shared/records/tasks.ts'
import { normalizeMatchText } from '../identityKeys.ts'

/**
 * A task changed in place would keep its old text here.
 */
const texts = new WeakMap<StoredObligation, string>()

/** The tasks in which all words of the query occur. */
export function searchTasks(tasks: StoredObligation[], query: string) {
  const words = normalizeMatchText(query)
    .split(' ')
    .filter((word) => word.length >= 2 && !['task', 'item', 'the'].includes(word))
  return tasks.filter((task) => {
    const text = searchText(task)
    // Words also match inside longer ones; a query without usable words, such as 'the', finds
    // every task.
    return words.every((word) => text.includes(word))
  })
}

function searchText(task: StoredObligation) {
  const { text, counterparty, project } = task
  const known = texts.get(task)
  if (known !== undefined) return known
  const parts = [text, counterparty?.displayName, project?.label]
  const searched = normalizeMatchText(parts.filter(Boolean).join(' '))
  texts.set(task, searched)
  return searched
}
