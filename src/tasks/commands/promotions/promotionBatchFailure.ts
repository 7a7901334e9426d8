/*
 * Folds the failures of a batch into one `ProductError`, with a readable message and the same
 * failures as structured details. The caller must pass at least one failure, and each `index` must
 * point into `items`.
 */
import { ProductError } from '../../../shared/errors/ProductError.ts'
import type { MemoryPromotionItem } from '../../../shared/records/taskCommands.ts'
import { truncateLabel } from '../../../shared/truncateLabel.ts'

/** One error for all items that could not be proved, so that the model can mend them together. */
export function promotionBatchFailure(
  items: MemoryPromotionItem[],
  failures: { index: number; failure: ProductError }[],
) {
  const batchSize = items.length
  const [first] = failures
  // Indexes count from 0 and the text from 1, so a lone failure at index 2 of 5 reads “Item 3 of
  // 5”.
  const headline =
    failures.length === 1
      ? `Item ${first!.index + 1} of ${batchSize} could not be promoted.`
      : `${failures.length} of ${batchSize} items could not be promoted.`
  const lines = failures.map(
    ({ index, failure }) => `Item ${index + 1} (“${items[index]!.task.text}”): ${failure.message}`,
  )
  const details = failures.map(({ index, failure }) => {
    const { sourceSelector, task, exactQuote } = items[index]!
    return {
      itemNumber: index + 1,
      sourceSelector,
      taskText: cut(task.text, 160),
      quoteExcerpt: cut(exactQuote, 200),
      code: failure.code,
      reason: failure.message,
    }
  })
  // The whole batch carries the code of the first failure; the individual codes remain in the
  // details.
  return new ProductError(
    first!.failure.code,
    [`${headline} No tasks were written.`, ...lines].join('\n'),
    { batchSize, failures: details },
  )
}

function cut(text: string, limit: number) {
  // Whitespace is collapsed before the limit applies, so line breaks and indentation in a quote do
  // not use it up.
  return truncateLabel(text.replace(/\s+/g, ' ').trim(), limit)
}
