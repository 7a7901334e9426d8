/*
 * Checks that the ids of sources in a text turn into superscript numbers by their place in the
 * list, while all other text stays.
 */
import { expect, test } from 'vitest'
import { numberEvidenceMarkers } from './numberEvidenceMarkers.ts'

test('each source keeps its own number, also the tenth, whose id begins like the first', () => {
  const sources = Array.from({ length: 12 }, (_, index) => ({ evidenceId: `mail-${index + 1}` }))
  const text = 'He agreed.mail-1 It rained.mail-12 [a|b]mail-10 Again.mail-1 A mail-order. mail-'
  expect(numberEvidenceMarkers(text, sources)).toBe(
    'He agreed.¹ It rained.¹² [a|b]¹⁰ Again.¹ A mail-order. mail-',
  )
  // The dot of an id must match only a dot: unescaped, it would turn "axb" into a number as well.
  expect(numberEvidenceMarkers('a.b axb', [{ evidenceId: 'a.b' }])).toBe('¹ axb')
  expect(numberEvidenceMarkers(text, [])).toBe(text)
})
