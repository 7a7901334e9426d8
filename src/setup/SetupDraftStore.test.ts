/*
 * Takes one draft through its whole life in a real folder: absent, written, read by a second
 * store, cleared and finally damaged.
 */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { makeTestFolder } from '../../test/support/makeTestFolder.ts'
import { defaultCommunicationStyle } from '../shared/records/defaultCommunicationStyle.ts'
import type { SetupDraft } from '../shared/records/setupJourney.ts'
import { SetupDraftStore } from './SetupDraftStore.ts'

test('the first answers survive a restart until they are cleared', async () => {
  const folder = await makeTestFolder()
  const draft: SetupDraft = {
    executiveName: 'Ada',
    responsibilities: 'Everything',
    tavrinName: 'Tavrin',
    communication: { ...defaultCommunicationStyle },
    timezone: 'system',
    workspacePath: '/home/ada/Tavrin',
  }
  const store = new SetupDraftStore(folder)
  expect(await store.read()).toBeNull()
  // Neither write waits for the other, yet the one asked for last has to win.
  await Promise.all([store.write({ ...draft, executiveName: 'Eve' }), store.write(draft)])
  expect(await new SetupDraftStore(folder).read()).toEqual(draft)
  // Clearing what is already gone must not fail.
  await Promise.all([store.clear(), store.clear()])
  expect(await store.read()).toBeNull()

  // The closing brace is missing. Such a draft has to be reported, not read as null like an absent
  // one.
  await writeFile(join(folder, 'setup-draft.json'), '{"executiveName": "Ada"')
  await expect(store.read()).rejects.toThrow(SyntaxError)
})
