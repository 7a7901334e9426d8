/*
 * Takes one job through pinning, a restart, forgetting and closing, with real files in a test
 * folder. A second instance on the same folder plays the restart. The steps build on each other,
 * as the instances read the changing selection and binding through closures.
 */
import { readdir } from 'node:fs/promises'
import { expect, test } from 'vitest'
import { makeTestFolder } from '../../../test/support/makeTestFolder.ts'
import { defaultRunProfile, type RunProfile } from '../../shared/records/runProfiles.ts'
import { RunProfilePins } from './RunProfilePins.ts'

test('a job keeps the AI with which it was begun, until it is forgotten', async () => {
  const folder = await makeTestFolder()
  let selected = defaultRunProfile('anthropic')
  let canBind = true
  const bindProfile = async (profile: RunProfile) => {
    if (canBind) return { ...profile, accountScope: 'ann' }
    throw new Error('Signed out')
  }
  const open = () => new RunProfilePins({ folder, selected: () => selected, bindProfile })
  const pins = open()
  const claude = { ...selected, accountScope: 'ann' }
  // Neither is awaited before the selection changes: each capture must copy it at once.
  const both = Promise.all([pins.capture('book'), pins.capture('book')])
  selected = defaultRunProfile('openai')
  expect(await both).toEqual([claude, claude])
  expect(await readdir(folder)).toHaveLength(1)

  const later = open()
  const pinned = await later.capture('book')
  expect(pinned).toEqual(claude)
  await later.run(pinned, async () => {
    // Lets the event loop turn, to show that the profile outlasts an await.
    await new Promise(setImmediate)
    expect(RunProfilePins.current).toBe(pinned)
  })
  expect(RunProfilePins.current).toBeUndefined()

  // When binding fails, the bare selection is pinned, without an account scope.
  canBind = false
  await later.forget('book')
  expect(await later.capture('book')).toEqual(selected)
  const waiting = later.capture('another')
  later.close()
  await expect(waiting).rejects.toMatchObject({ code: 'cancelled' })
  await expect(later.forget('book')).rejects.toThrow('The background workspace has closed.')
  // The file left is that of 'book': the cancelled capture wrote none, and the late forget removed
  // none.
  expect(await readdir(folder)).toHaveLength(1)
})
