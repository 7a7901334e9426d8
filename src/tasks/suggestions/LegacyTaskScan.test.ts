/*
 * Runs the scan over a small workspace and checks which lines become suggestions, and that a
 * second run adds none.
 */
import { expect, test } from 'vitest'
import { openTaskLists } from '../../../test/support/openTaskLists.ts'
import { LegacyTaskScan } from './LegacyTaskScan.ts'

test('what stands unticked in old notes about commitments is suggested once', async () => {
  const { root, memory, suggestions, clock, candidates, tasks } = await openTaskLists({
    'Notes/Commitments/2029.md':
      '# Old\n\n- [x] Done\n- [ ] Call\tAda\n  * [ ] Pay Bo\n- [ ]\n- Talk\n',
    'Notes/Spring.md': '---\nrole: Team commitments\n---\n- [ ] Book the room\r\n- [ ] Pay Bo\r\n',
    'Notes/Other.md': '- [ ] Buy milk\n',
  })
  const { signal } = new AbortController()
  const scan = new LegacyTaskScan({ workspace: root, memory, suggestions, clock, signal })
  // Two come from the note in the Commitments folder and two from Spring, chosen by its role.
  // Ticked, empty and plain lines give none, nor does the Other note.
  expect(await scan.scanOnce()).toBe(4)
  const found = (await candidates.all()).map(({ draft }) => draft.text)
  expect(found.sort()).toEqual(['Book the room', 'Call Ada', 'Pay Bo', 'Pay Bo'])
  expect((await candidates.all())[0]).toMatchObject({ reviewReasons: ['legacy-memory'] })

  await suggestions.resolveCandidates([(await candidates.all())[0]!.candidateId], 'accept')
  // The marker that the first run wrote ends this one before the notes are listed.
  expect(await scan.scanOnce()).toBe(0)
  expect((await tasks.today()).open).toHaveLength(1)
})
