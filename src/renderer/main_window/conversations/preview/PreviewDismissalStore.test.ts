/*
 * Checks the limit, the order and the persistence of dismissals, and that malformed stored text
 * counts as empty.
 */
import { expect, test } from 'vitest'
import { PreviewDismissalStore } from './PreviewDismissalStore.ts'

/**
 * Keeps a single text and ignores the key, which is enough for one workspace.
 */
function makeStorage(stored: string | null = null) {
  return {
    getItem: () => stored,
    setItem: (_key: string, text: string) => {
      stored = text
    },
  } as unknown as Storage
}

test('the last 200 conversations keep what was closed in them', () => {
  const storage = makeStorage()
  const store = new PreviewDismissalStore(storage, 'harbor')
  for (let number = 0; number < 200; number++) store.dismiss(`talk ${number}`, 'file:a:')
  // Closing again moves talk 0 to the end. Talk 200 then makes 201 entries, and talk 1, now the
  // oldest, drops out.
  store.dismiss('talk 0', 'file:b:')
  store.dismiss('talk 200', 'file:a:')
  const again = new PreviewDismissalStore(storage, 'harbor')
  expect(again.isDismissed('talk 1', 'file:a:')).toBe(false)
  expect(again.isDismissed('talk 0', 'file:a:')).toBe(false)
  expect(again.isDismissed('talk 0', 'file:b:')).toBe(true)
  again.clear('talk 0')
  expect(again.isDismissed('talk 0', 'file:b:')).toBe(false)
})

// '{' fails to parse, 'null' and '[1]' are no records, and 5 is no text.
test.each(['', '{', 'null', '[1]', '{"talk":5}'])('stored text like %s does no harm', (stored) => {
  const store = new PreviewDismissalStore(makeStorage(stored), 'harbor')
  expect(store.isDismissed('talk', 'file:a:')).toBe(false)
  store.dismiss('talk', 'file:a:')
  expect(store.isDismissed('talk', 'file:a:')).toBe(true)
})
