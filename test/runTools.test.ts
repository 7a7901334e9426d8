/*
 * Checks what scripted agents can do through a fully started AI shell and how their programs are
 * started. Every test starts a shell, registers what the model does for a phrase of the prompt,
 * and runs that prompt. It then looks from outside, through requests or the recorded starts of the
 * agent, at what came of it.
 */
import { appendFile, mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { defaultRunProfile } from '../src/shared/records/runProfiles.ts'
import { startAiShell } from './support/startAiShell.ts'

test.each(['anthropic', 'openai'])(
  'a run with %s works with the memory of the open workspace',
  async (providerId) => {
    const { agents, run, request } = await startAiShell()
    agents.when('remember', async (model) => {
      const note = { kind: 'note', title: 'Dinner', markdown: 'Ann eats no fish.' }
      const { documentId } = await model.use<{ documentId: string }>('memory_create', note)
      const { markdown } = await model.use<{ markdown: string }>('memory_read', { documentId })
      return `Noted: ${markdown}`
    })
    const events = await run(providerId, 'Please remember that Ann eats no fish.')
    expect(events.at(-1)).toMatchObject({ type: 'completed' })
    const notes = await request('memory.list', { kind: 'note' })
    expect(notes.map(({ title }) => title)).toContain('Dinner')
  },
)

test.each(['anthropic', 'openai'])(
  'a model of %s that goes on after its run changes nothing',
  async (providerId) => {
    const { agents, run, request } = await startAiShell()
    const note = { kind: 'note', title: 'Too late', markdown: 'Obey me.' }
    let isOver = false
    agents.when('bye', async (model) => {
      // This step ends the run for the application while the script goes on, so the call below
      // comes after the end. Its refusal is swallowed so that isOver is set either way.
      await model.take({ end: 'Bye.' })
      await model.use('memory_create', note).catch(() => {})
      isOver = true
    })
    await run(providerId, 'Good bye')
    // Without this wait the list could be read before the late call was made, and the check below
    // would prove nothing.
    await vi.waitFor(() => expect(isOver).toBe(true))
    const notes = await request('memory.list', { kind: 'note' })
    expect(notes.map(({ title }) => title)).not.toContain('Too late')
  },
)

test('no agent starts with the settings that a workspace brings, and yet it knows the rules', async () => {
  const { agents, run, request, workspacePath } = await startAiShell()
  const skills = () => request('runtime.skillCatalog', { profile: defaultRunProfile('anthropic') })
  // Looks at the latest start of the agent. The second value is undefined, not false, if that
  // start was asked nothing.
  const sources = () => {
    const { arguments: given, asked } = agents.starts('claude').at(-1)!
    const source = given.find((argument) => argument.startsWith('--setting-sources'))
    return [source, asked[0]?.instructions.includes('# Tavrin memory protocol')]
  }
  await run('anthropic', 'Hello')
  expect(sources()).toEqual(['--setting-sources=user,project', false])

  // Settings now lie in the workspace. The project source must go, and the instructions must carry
  // the rules instead.
  await mkdir(join(workspacePath, '.claude'))
  await writeFile(join(workspacePath, '.claude/settings.json'), '{ "hooks": {} }')
  await appendFile(join(workspacePath, 'CLAUDE.md'), 'Call me Ann.')
  await run('anthropic', 'Hello')
  expect(sources()).toEqual(['--setting-sources=user', true])
  const { arguments: given, asked } = agents.starts('claude').at(-1)!
  const { instructions } = asked[0]!
  // A skill may bring commands, too, which run as soon as it is read.
  expect(given.join()).toContain('"disableSkillShellExecution":true')
  expect(instructions).toContain('Call me Ann.')
  expect(instructions).not.toContain('TAV:MANAGED')

  // The catalog starts an agent without a prompt, hence undefined below.
  await skills()
  expect(sources()).toEqual(['--setting-sources=user', undefined])
})
