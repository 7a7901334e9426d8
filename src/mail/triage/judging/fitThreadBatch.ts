/*
 * Fills a prompt by adding the JSON of one thread after another until the next would pass the byte
 * budget. The threads taken are therefore a run from the beginning, and whoever calls has to see
 * to the rest.
 */
import type { MailThread } from '../../../shared/records/emailTriage.ts'
import { type ContextBlocks, joinContextBlocks } from './contextBlocks.ts'
import { mailPromptBudget } from './promptBudget.ts'
import { threadEvidence } from './threadEvidence.ts'

/** As many of the threads as one prompt can hold, in their order, and what it says of them. */
export function fitThreadBatch(
  threads: readonly MailThread[],
  contextOf: (thread: MailThread) => ContextBlocks,
) {
  const { promptBytes, contextBytes, instructionReserveBytes } = mailPromptBudget
  const mostBytes = promptBytes - instructionReserveBytes - contextBytes
  const taken: MailThread[] = []
  let evidence = '[]'
  // The two brackets count from the start, and each thread after the first adds a comma. With
  // 69,632 bytes to fill, two threads of 24,576 fit and a third doesn't.
  let bytes = 2
  for (const thread of threads) {
    const text = JSON.stringify(threadEvidence(thread))
    bytes += Buffer.byteLength(text) + Number(taken.length > 0)
    if (bytes > mostBytes) break
    evidence = `${evidence.slice(0, -1)}${taken.length > 0 ? ',' : ''}${text}]`
    taken.push(thread)
  }
  return { threads: taken, context: joinContextBlocks(taken.map(contextOf)), evidence }
}
