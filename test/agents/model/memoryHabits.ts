import { asksForReview, judgeDocuments } from '../../support/judgeDocuments.ts'
import { asksForJudgments, judgeFindings } from '../../support/judgeFindings.ts'
import type { Rule } from './Model.ts'

/** How a model looks after the memory: it changes nothing of which it isn't sure. */
export const memoryHabits: Rule[] = [
  { when: asksForJudgments, does: ({ prompt }) => judgeFindings(prompt, () => undefined) },
  { when: asksForReview, does: ({ prompt }) => judgeDocuments(prompt, () => undefined) },
]
