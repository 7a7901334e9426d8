/*
 * Checks that the id of an output schema follows from its content, and that a vision transcription
 * keeps its limits.
 */
import { expect, test } from 'vitest'
import { documentAnalysisSchema } from '../../shared/records/library.ts'
import { libraryOutputSchema, visionTranscriptionSchema } from './runLibraryAnalysis.ts'

test('the schema of an answer has an id of its own, which changes only with the record', () => {
  const { $id, ...schema } = libraryOutputSchema(visionTranscriptionSchema)
  expect($id).toMatch(/^tav-library-[\da-f]{16}$/)
  // A second call must give the same id, so nothing random or timed may enter it.
  expect(libraryOutputSchema(visionTranscriptionSchema)).toEqual({ ...schema, $id })
  expect(libraryOutputSchema(documentAnalysisSchema).$id).not.toBe($id)
})

// The refused rows miss a limit by one: page 0, 100,001 characters, 1,001 segments. The first row
// shows that a null page and empty text are allowed.
test.each([
  { name: 'a picture', segments: [{ page: null, text: '' }], isAccepted: true },
  { name: 'page 0', segments: [{ page: 0, text: '' }], isAccepted: false },
  {
    name: 'a page too long',
    segments: [{ page: 1, text: 'a'.repeat(100_001) }],
    isAccepted: false,
  },
  { name: 'too many', segments: Array(1001).fill({ page: 1, text: '' }), isAccepted: false },
])('what was seen in $name is accepted: $isAccepted', ({ segments, isAccepted }) => {
  const { success } = visionTranscriptionSchema.safeParse({ segments, truncated: false })
  expect(success).toBe(isAccepted)
})
