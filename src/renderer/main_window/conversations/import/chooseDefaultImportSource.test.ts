/*
 * Checks which source is picked by default from lists that differ in order and availability.
 */
import { expect, test } from 'vitest'
import { chooseDefaultImportSource } from './chooseDefaultImportSource.ts'

// In the third row the shared link is passed over although it is available. No other source is, so
// the first one left, `tav-export`, is chosen.
test.each([
  { sources: ['claude-shared-link +', 'codex +', 'claude-desktop +'], chosen: 'claude-desktop' },
  { sources: ['claude-desktop -', 'claude-code -', 'codex +'], chosen: 'codex' },
  { sources: ['claude-shared-link +', 'tav-export -', 'codex -'], chosen: 'tav-export' },
  { sources: ['claude-shared-link +'], chosen: null },
])('of $sources it opens $chosen', ({ sources, chosen }) => {
  // `codex +` becomes an available source with the id `codex`; any sign but a plus makes it
  // unavailable.
  const listed = sources.map((text) => {
    const [sourceId = '', sign] = text.split(' ')
    const status = sign === '+' ? ('available' as const) : ('unavailable' as const)
    return { sourceId, displayName: sourceId, status, message: 'Some text.' }
  })
  expect(chooseDefaultImportSource(listed)).toBe(chosen)
})
