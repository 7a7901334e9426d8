import { ProductError } from '../../shared/errors/ProductError.ts'
import type { StoredObligation } from '../../shared/records/tasks.ts'
import { normalizeMatchText } from '../identityKeys.ts'
import type { TaskService } from '../TaskService.ts'
import { quoteTitles, scoreWords, significantWords } from './matchWords.ts'

const fillers = new Set(
  'a an and complete dismiss done for mark my please reopen task that the this to'.split(' '),
)

/**
 * The one task that some words name. A repeated task is there once for each time, so only those
 * compete that the change fits.
 */
export async function resolveTask(
  selector: string,
  isFitting: (task: StoredObligation) => boolean,
  tasks: Pick<TaskService, 'searchForConversation'>,
) {
  const fitting = await tasks.searchForConversation(selector, 'full', isFitting)
  // Those that don't fit are found, too, when there is no other: the change then says why not.
  const found = fitting.length ? fitting : await tasks.searchForConversation(selector, 'full')
  const scored = found
    .map((task) => ({ task, score: scoreTaskSelector(selector, task) }))
    .filter(({ score }) => score > 0)
    .sort((one, other) => other.score - one.score)
  const [best, second] = scored
  if (!best) throw new ProductError('not-found', 'No matching task was found.')
  if (best.score >= 60 && best.score !== second?.score) return best.task
  const equals = scored.filter(({ score }) => score === best.score).map(({ task }) => task)
  // Of the times that a repeated task was done, the last one is meant.
  if (best.score >= 60 && best.task.state !== 'open' && equals.every(isRepetitionOf(best.task)))
    return best.task
  const texts = quoteTitles(scored.map(({ task }) => task.text))
  throw new ProductError('conflict', `Which task did you mean: ${texts}?`)
}

function scoreTaskSelector(selector: string, { text, counterparty, project }: StoredObligation) {
  const wanted = normalizeMatchText(selector)
  const own = normalizeMatchText(text)
  if (!wanted) return 0
  if (wanted === own) return 100
  if (own && (wanted.includes(own) || own.includes(wanted))) return 85
  const searched = [text, counterparty?.displayName, project?.label].filter(Boolean).join(' ')
  return scoreWords(significantWords(selector, fillers), significantWords(searched, fillers))
}

function isRepetitionOf({ text, state }: StoredObligation) {
  const own = normalizeMatchText(text)
  return (other: StoredObligation) =>
    other.state === state && normalizeMatchText(other.text) === own
}
