import { readdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { startAgents } from '../../../test/agents/startAgents.ts'
import { makeHome } from '../../../test/support/makeHome.ts'
import { startTalking } from '../../../test/support/startTalking.ts'
import { defaultCommunicationStyle } from '../../shared/records/defaultCommunicationStyle.ts'
import { loadCommunicationPreferences } from './loadCommunicationPreferences.ts'

/**
 * Differs from the defaults in style alone, so a field that falls back to its default still equals
 * this one.
 */
const plain = { ...defaultCommunicationStyle, style: 'plain' as const }

test('a run speaks as the documents say, also when one word of them is mistyped', async () => {
  const talk = await startTalking(await startAgents())
  const workspace = join(talk.home, 'Work')
  const instructions = join(workspace, 'vault/Instructions')
  const preferences = join(instructions, 'preferences.md')
  const saved = await talk.request('workspace.communication.get', {})
  await talk.request('workspace.communication.update', {
    preferences: { ...plain, tone: 'casual' },
    expectedRevision: saved.revision,
  })
  const before = await loadCommunicationPreferences(workspace)
  expect(before).toMatchObject({ preferences: { style: 'plain', tone: 'casual' } })

  await writeFile(join(instructions, 'custom.md'), 'Call me Ada.')
  // The mistyped tone is no known value and falls back to the default, while the style beside it
  // stays plain.
  await writeFile(
    preferences,
    (await readFile(preferences, 'utf8')).replace('tone: casual', 'tone: causal'),
  )
  const after = await loadCommunicationPreferences(workspace)
  expect(after).toMatchObject({ preferences: plain, overrides: 'Call me Ada.' })
  // The revision is a hash over the style and the custom instructions, and both have changed.
  expect(after.revision).not.toBe(before.revision)
  const shown = () => talk.request('workspace.communication.get', {})
  // Polled, since the answer to a request may lag behind a file edited directly on disk.
  await expect.poll(async () => (await shown()).preferences).toEqual(plain)
})

test('a style can be heard before it is saved, without a trace of it', async () => {
  const agents = await startAgents()
  const talk = await startTalking(agents)
  // The agent repeats the word that it finds in its instructions, so the reply shows that the
  // unsaved style reached it.
  agents.when('extra feature', ({ instructions }) => `I heard: ${/plain/i.exec(instructions)}`)
  const preview = (id = crypto.randomUUID() as string) =>
    talk.request('workspace.communication.preview', { id, preferences: plain })
  const cancel = (id: string) => talk.request('workspace.communication.preview.cancel', { id })
  const temporary = await makeHome()
  // The system's temporary folder is read from this variable on Unix-like systems, so the
  // preview's folder appears in an otherwise empty place and can be counted.
  vi.stubEnv('TMPDIR', temporary)
  onTestFinished(() => void vi.unstubAllEnvs())

  expect(await preview()).toEqual({
    text: expect.stringMatching(/^I heard: plain$/i),
    providerId: 'openai',
    modelId: 'gpt-5.4',
  })
  // A preview must not show up among the events of ordinary runs.
  expect(talk.events.filter(({ channel }) => channel === 'runtime.event')).toEqual([])

  const early = crypto.randomUUID()
  // False, as nothing is running yet, but the id is remembered and the request that follows is
  // refused.
  expect(await cancel(early)).toEqual({ cancelled: false })
  await expect(preview(early)).rejects.toThrow('Preview cancelled.')

  // Long enough to keep the next preview open while the conflict and the cancel are tried.
  agents.order('turn/start', { delay: 25_000 })
  const id = crypto.randomUUID()
  const slow = preview(id)
  await expect(preview()).rejects.toThrow('A style preview is already running.')
  // Once the folder exists, the preview has its lease and is past its preparations, so the cancel
  // meets work under way.
  await expect.poll(() => readdir(temporary)).toHaveLength(1)
  expect(await cancel(id)).toEqual({ cancelled: true })
  await expect(slow).rejects.toThrow('Preview cancelled.')
  // No polling is needed: the folder is removed before the rejection reaches the caller.
  expect(await readdir(temporary)).toEqual([])
  // Succeeds only if the cancelled preview has given back the running slot.
  await preview()
})
