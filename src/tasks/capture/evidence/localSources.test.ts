/*
 * Checks which time the two local sources give to their evidence: the time of the recording or
 * meeting where that is clearly older, and otherwise the time of the last change.
 */
import { expect, test } from 'vitest'
import { openLibraryParts } from '../../../../test/support/openLibraryParts.ts'
import { openMemory } from '../../../../test/support/openMemory.ts'
import { makeExtractedContent } from '../../../library/extraction/makeExtractedContent.ts'
import { LibraryTranscriptEvidenceSource, MeetingNotesEvidenceSource } from './localSources.ts'

test('a recording that an import brings in is as old as it is', async () => {
  const { add, catalog, queue } = await openLibraryParts()
  queue.pause()
  const [old, recent] = await add({ 'old.mp3': 'a', 'recent.mp3': 'b' })
  for (const item of [old!, recent!]) {
    const segments = [{ text: 'Call Ann.', locator: { kind: 'whole-document' as const } }]
    await catalog.saveExtractedContent(
      makeExtractedContent(item, { method: 'heard', segments, truncated: false }),
    )
  }
  const source = new LibraryTranscriptEvidenceSource(() => ({
    query: (query) => catalog.query(query),
    read: (itemId, offset, limit) => catalog.read(itemId, offset, limit),
    // One recording time lies before the item's updatedAt and the other far after it, so both
    // outcomes are met: the later one has to give way to updatedAt.
    recordedAt: async (itemId) =>
      itemId === old!.itemId ? '2020-01-02T03:04:05.000Z' : '2999-01-01T00:00:00.000Z',
  }))
  // Starts long after the old recording was made: the item is chosen by its change but reported
  // with its recording time.
  const range = { from: old!.discoveredAt, through: '2999-01-01T00:00:00.000Z' }
  const found = await source.collect(range)
  expect(found.map(({ evidence }) => [evidence.label, evidence.occurredAt])).toEqual([
    ['old.mp3', '2020-01-02T03:04:05.000Z'],
    ['recent.mp3', catalog.get(recent!.itemId)!.updatedAt],
  ])
})

test('an old meeting whose note was only now copied into the memory is as old as it is', async () => {
  const { memory } = await openMemory({
    'Meetings/2025-03-10 Old.md': 'I will call Ann tomorrow.',
    'Meetings/Every week.md': 'I will call Eve tomorrow.',
  })
  // Starts after the day of the old meeting, so its note is found only because the range is
  // compared with the change of the note.
  const range = { from: '2025-06-01T00:00:00.000Z', through: '2999-01-01T00:00:00.000Z' }
  const found = await new MeetingNotesEvidenceSource(memory).collect(range)
  const times = found.map(({ evidence }) => [evidence.label, evidence.occurredAt])
  const series = (await memory.list('meeting')).find(({ title }) => title === 'Every week')
  // Compared by label, so the order of the notes does not matter.
  expect(Object.fromEntries(times)).toEqual({
    '2025-03-10 Old': '2025-03-10T12:00:00.000Z',
    'Every week': series!.updatedAt,
  })
})
