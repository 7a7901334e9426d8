/*
 * Checks the history of sent texts: what is added, how the arrow keys walk through it, and when a
 * key is meant for it at all. The walk is replayed step by step, each step starting from the text
 * and position that the one before gave back.
 */
import { expect, test } from 'vitest'
import {
  appendPromptHistory,
  navigatePromptHistory,
  notWalking,
  promptHistoryKeyApplies,
} from './promptHistory.ts'

test('the history keeps the last texts, each once in a row', () => {
  // The second One and the blank text are not added. One, Two, One, Three remain, and the limit of
  // 3 drops the first.
  const history = ['One', 'One', ' ', 'Two', 'One', 'Three'].reduce<string[]>(
    (texts, text) => appendPromptHistory(texts, text, 3),
    [],
  )
  expect(history).toEqual(['Two', 'One', 'Three'])
})

test('the way back through the history ends with what was being written', () => {
  const history = ['One', 'Two']
  let text = 'Draft'
  let navigation = notWalking
  const shown = (['older', 'older', 'older', 'newer', 'newer', 'newer'] as const).map(
    (direction) => {
      const step = navigatePromptHistory(history, text, navigation, direction)
      if (!step) return null
      text = step.value
      navigation = step.navigation
      return text
    },
  )
  // The third step back stays at the oldest text. Going forward past Two brings the draft back and
  // ends the walk, so the last step has nothing to show.
  expect(shown).toEqual(['Two', 'One', 'One', 'Two', 'Draft', null])
})

test.each([
  { key: 'up on the first line', caret: [2, 2], direction: 'older', applies: true },
  { key: 'up on the second line', caret: [6, 6], direction: 'older', applies: false },
  { key: 'up with a selection', caret: [0, 2], direction: 'older', applies: false },
  { key: 'down', caret: [6, 6], direction: 'newer', applies: false },
  { key: 'down on the way', caret: [6, 6], direction: 'newer', index: 0, applies: true },
] as const)('$key: $applies', ({ caret: [start, end], direction, applies, ...walk }) => {
  const navigation = { index: null, draft: '', ...walk }
  // The line break is at offset 3, so a caret at 2 is on the first line and one at 6 on the
  // second.
  expect(promptHistoryKeyApplies('One\nTwo', start, end, direction, navigation)).toBe(applies)
})
