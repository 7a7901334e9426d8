/*
 * Runs the settings store on a real file in a temporary folder, and compares what it answers with
 * what the file then holds. Two small helpers write and read the raw JSON without the store. The
 * tests go from defaults and files of older versions to overlapping changes, the AI profiles of a
 * workspace, and the account change, which has to be begun, proved and completed in this order.
 */
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import { defaultDashboard, removeDashboardPanel } from '../../shared/records/dashboardLayout.ts'
import { defaultExternalAccountPreferences } from '../../shared/records/externalAccounts.ts'
import { currentLegalAcceptance } from '../../shared/records/legal.ts'
import { defaultRunProfile, type RunProfile } from '../../shared/records/runProfiles.ts'
import type {
  AccountChangeProof,
  RuntimeAccountChange,
} from '../../shared/records/runtimeAccountChanges.ts'
import { defaultSettings } from './appSettings.ts'
import { SettingsStore } from './SettingsStore.ts'

let folder: string
let file: string
let settings: SettingsStore

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'settings-'))
  file = join(folder, 'settings.json')
  settings = new SettingsStore(file)
})
afterEach(() => rm(folder, { recursive: true }))

/**
 * Goes past the store, so that a test can plant content that the store would refuse or has
 * outgrown.
 */
const store = (stored: object) => writeFile(file, JSON.stringify(stored))
const stored = async () => JSON.parse(await readFile(file, 'utf8'))

const legalAcceptance = currentLegalAcceptance()
const accounts = defaultExternalAccountPreferences('w1')
/**
 * Lacks one panel and so differs from the default, which makes a lost or reset dashboard visible.
 */
const dashboard = removeDashboardPanel(defaultDashboard(), 'today-email')

test('starts with the defaults, and writes them with the first change', async () => {
  expect(await settings.read()).toEqual(defaultSettings())
  await settings.update({ appearance: 'dark' })
  // The change names one field, yet the file receives the whole record.
  expect(await stored()).toEqual({ ...defaultSettings(), appearance: 'dark' })
})

describe('a stored file', () => {
  const { activeWorkspacePath: _, ...base } = defaultSettings()
  // Mixes valid and damaged entries. Of the dashboards only "today" of w1 is expected to survive:
  // "other" is dropped, w2 has text for its panels, and w3 is a list. The account preferences were
  // made for w1, so the copy under w2 is dropped too.
  const all = {
    ...base,
    activeWorkspacePath: '/work',
    dashboardsByWorkspace: {
      w1: { today: dashboard, other: dashboard },
      w2: { today: { ...dashboard, panels: 'none' } },
      w3: [],
    },
    externalAccountPreferencesByWorkspace: { w1: accounts, w2: accounts },
    legalAcceptance,
  }
  const [dashboardsByWorkspace, externalAccountPreferencesByWorkspace] = [
    { w1: { today: dashboard } },
    { w1: accounts },
  ]

  // Each version knows one field more: dashboards from 2, account preferences from 3, the
  // acceptance from 4. The content is the same in all cases, so the version number alone decides
  // what is kept.
  test.each([
    { version: 1, kept: {} },
    { version: 2, kept: { dashboardsByWorkspace } },
    { version: 3, kept: { dashboardsByWorkspace, externalAccountPreferencesByWorkspace } },
    {
      version: 4,
      kept: { dashboardsByWorkspace, externalAccountPreferencesByWorkspace, legalAcceptance },
    },
  ])('of version $version keeps what is valid and was known then', async ({ version, kept }) => {
    // The extra field belongs to no version and must be gone from the result.
    await store({ ...all, schemaVersion: version, fromElsewhere: 1 })
    const expected = { ...defaultSettings(), activeWorkspacePath: '/work', ...kept }
    expect(await settings.read()).toEqual(expected)
    // Reading converts in memory only, so the file still carries its old version.
    expect((await stored()).schemaVersion).toBe(version)
    // Even an empty change writes the file in its current form.
    await settings.update({})
    expect(await stored()).toEqual(expected)
  })

  test('needs only the fields that every version had', async () => {
    // The other fields, such as the dashboards, are absent from this file and have to be filled
    // with their defaults.
    const { themeFamily, appearance, onboardingStep, onboardingComplete } = defaultSettings()
    const first = { activeWorkspacePath: null, knownWorkspacePaths: [], claudeExecutablePath: null }
    const rest = { themeFamily, appearance, onboardingStep, onboardingComplete, schemaVersion: 4 }
    await store({ ...first, ...rest })
    expect(await settings.read()).toEqual(defaultSettings())
  })

  test('loses a damaged acceptance of the terms, and nothing else', async () => {
    // An acceptance without its other fields counts as none, so the result is null, while the
    // workspace path beside it survives.
    await store({ ...all, legalAcceptance: { termsVersion: 1 } })
    expect(await settings.read()).toMatchObject({
      activeWorkspacePath: '/work',
      legalAcceptance: null,
    })
  })

  // Unlike a damaged dashboard or acceptance, these faults make the whole file unreadable. Version
  // 5 is one above the current one, and JSON.stringify leaves out an undefined field, so the third
  // file has no version at all.
  test.each([
    ['no JSON', '{"schemaVersion": 4'],
    ['a later version', JSON.stringify({ ...all, schemaVersion: 5 })],
    ['no version', JSON.stringify({ ...all, schemaVersion: undefined })],
    ['an unknown theme', JSON.stringify({ ...all, themeFamily: 'neon' })],
  ])('with %s is neither read nor overwritten', async (_, text) => {
    await writeFile(file, text)
    await expect(settings.read()).rejects.toThrow()
    await expect(settings.update({ appearance: 'dark' })).rejects.toThrow()
    // The text is compared as it stands, since rewriting it would destroy what the user might
    // still recover.
    expect(await readFile(file, 'utf8')).toBe(text)
    // The failure must not hold up what comes after it.
    await store(all)
    await settings.update({ appearance: 'dark' })
    expect((await stored()).appearance).toBe('dark')
  })
})

test('changes at the same time never lose each other', async () => {
  // None waits for another, so a change based on a stale copy of the settings would erase an
  // earlier one.
  await Promise.all([
    settings.setActiveWorkspace('/a'),
    settings.saveDashboard('w1', dashboard),
    settings.setActiveWorkspace('/b', true),
    settings.saveDashboard('w2', dashboard),
    settings.saveExternalAccountPreferences(accounts),
    settings.setActiveWorkspace('/a'),
  ])
  // "/a" was set twice but is listed once. Onboarding was finished along with "/b", and the later
  // switch to "/a" does not reopen it.
  expect(await settings.read()).toEqual({
    ...defaultSettings(),
    activeWorkspacePath: '/a',
    knownWorkspacePaths: ['/a', '/b'],
    onboardingComplete: true,
    onboardingStep: 8,
    dashboardsByWorkspace: { w1: { today: dashboard }, w2: { today: dashboard } },
    externalAccountPreferencesByWorkspace: { w1: accounts },
  })

  expect(await settings.resetDashboard('w1', 'today')).toEqual(defaultDashboard())
  expect(await settings.dashboard('w1', 'today')).toEqual(defaultDashboard())
  expect(await settings.dashboard('w2', 'today')).toEqual(dashboard)
  // A reset removes the entry instead of storing a copy of the default, and the emptied w1 goes
  // with it.
  expect((await stored()).dashboardsByWorkspace).toEqual({ w2: { today: dashboard } })
})

describe('the AI profiles of a workspace', () => {
  // The profiles differ only in modelId, which tells in a comparison which one was picked.
  const makeProfile = (modelId: string) => ({ ...defaultRunProfile('anthropic'), modelId })
  const [all, talk, background] = ['all', 'talk', 'background'].map(makeProfile)
  const fallback = makeProfile('fallback')
  // Without a profile the record is empty, as for a workspace that never chose one.
  const chosen = (w1?: RunProfile): Record<string, RunProfile> => (w1 ? { w1 } : {})

  // Both lists have the order default, conversations, background. Without a stored default, the
  // conversation profile becomes the default, and the background one stays an override only where
  // it differs: talk and talk give no override, talk and background give one. With a stored
  // default, overrides stand even when they equal it.
  test.each([
    { name: 'nothing', stored: [], expected: [fallback, null, null] },
    {
      name: 'one for conversations',
      stored: [undefined, talk, talk],
      expected: [talk, null, null],
    },
    {
      name: 'one for each kind of work',
      stored: [undefined, talk, background],
      expected: [talk, null, background],
    },
    { name: 'a default', stored: [all, talk, all], expected: [all, talk, all] },
  ])('with $name chosen', async ({ stored, expected }) => {
    await settings.update({
      aiDefaultProfiles: chosen(stored[0]),
      conversationProfiles: chosen(stored[1]),
      backgroundProfiles: chosen(stored[2]),
    })
    const found = await settings.aiProfiles('w1', fallback)
    const { defaultProfile, conversationOverride, backgroundOverride } = found
    expect([defaultProfile, conversationOverride, backgroundOverride]).toEqual(expected)

    // What was derived must survive being saved, or the choice would shift at the next reading.
    await settings.saveAiProfiles('w1', found)
    expect(await settings.aiProfiles('w1', fallback)).toEqual(found)
  })
})

describe('a change of the AI account', () => {
  const connection = { providerId: 'openai', connectionId: 'openai-codex' }
  // Each call draws a new id and so makes a different change, even when all other fields are
  // equal.
  const makeChange = (changes: Partial<RuntimeAccountChange> = {}): RuntimeAccountChange => ({
    id: crypto.randomUUID(),
    ...connection,
    kind: 'switch-account',
    requestedAt: '2030-01-01T00:00:00.000Z',
    state: 'pending',
    proof: null,
    ...changes,
  })
  const verifiedAt = '2030-01-01T00:01:00.000Z'
  // The account scope that a proved switch has to end with, in contrast to "first" from the setup.
  const profile = { ...defaultRunProfile('openai'), ...connection, accountScope: 'second' }
  const signedIn: AccountChangeProof = { state: 'signed-in', profile, verifiedAt }

  beforeEach(() => settings.adoptRuntimeAccount(connection, 'first'))

  test('is the only way to another account than the first', async () => {
    const account = () => settings.selectedRuntimeAccount(connection)
    // Where an account is already selected, adopting another is ignored without an error.
    await settings.adoptRuntimeAccount(connection, 'second')
    expect(await account()).toMatchObject({ accountScope: 'first' })

    const signOut = makeChange({ kind: 'sign-out' })
    await settings.beginRuntimeAccountChange(signOut)
    await settings.recordRuntimeAccountChangeProof(signOut, { state: 'signed-out', verifiedAt })
    await settings.completeRuntimeAccountChange(signOut)
    // The sign-out left no account, but a switch is now pending, so adopting must not get ahead of
    // its proof.
    await settings.beginRuntimeAccountChange(makeChange())
    await settings.adoptRuntimeAccount(connection, 'second')
    expect(await account()).toBeNull()
  })

  // After a sign-out no account is selected, and the optional chaining below turns that null into
  // undefined.
  test.each([
    { proof: signedIn, account: 'second' },
    { proof: { state: 'signed-out' as const, verifiedAt }, account: undefined },
    { proof: { state: 'unchanged' as const, verifiedAt }, account: 'first' },
  ])('takes effect once it is proved and complete: $proof.state', async ({ proof, account }) => {
    const change = makeChange()
    await settings.beginRuntimeAccountChange(change)
    // Each step is done twice, because a repeat with the same values has to be accepted without
    // effect.
    await settings.beginRuntimeAccountChange(change)
    expect(await settings.pendingRuntimeAccountChange(connection)).toEqual(change)
    await settings.recordRuntimeAccountChangeProof(change, proof)
    await settings.recordRuntimeAccountChangeProof(change, proof)
    // The proof alone changes nothing; the account moves only with the completion.
    expect((await settings.selectedRuntimeAccount(connection))?.accountScope).toBe('first')

    await settings.completeRuntimeAccountChange(change)
    await settings.completeRuntimeAccountChange(change)
    expect((await settings.selectedRuntimeAccount(connection))?.accountScope).toBe(account)
    expect(await settings.pendingRuntimeAccountChange(connection)).toBeNull()
    // A complete change is no longer pending but stays readable together with its proof.
    expect(await settings.readRuntimeAccountChange(connection)).toEqual({
      ...change,
      state: 'complete',
      proof,
    })
  })

  test('is refused when it does not fit what is stored', async () => {
    const change = makeChange()
    await settings.beginRuntimeAccountChange(change)
    const refused = (work: Promise<unknown>, message: string) =>
      expect(work).rejects.toThrow(message)
    // The id is the same but the kind is not, so this is no repeat of the first request.
    await refused(
      settings.beginRuntimeAccountChange({ ...change, kind: 'sign-in' }),
      'An account change cannot be restarted with the same intent.',
    )
    await refused(
      settings.completeRuntimeAccountChange(change),
      'Account change has no verified evidence.',
    )
    await settings.recordRuntimeAccountChangeProof(change, signedIn)
    // Repeating the same proof is allowed, while a different one for the same change is not.
    await refused(
      settings.recordRuntimeAccountChangeProof(change, { state: 'unchanged', verifiedAt }),
      'Verified account change evidence cannot be replaced.',
    )

    const later = makeChange({ kind: 'sign-out' })
    // This one has its own id and takes the place of the first, which can then no longer be
    // completed although it was proved.
    await settings.beginRuntimeAccountChange(later)
    await refused(settings.completeRuntimeAccountChange(change), 'Account change was replaced.')
    // A sign-out cannot be proved by a state that is signed in.
    await refused(
      settings.recordRuntimeAccountChangeProof(later, signedIn),
      'Account change proof has the wrong effect.',
    )
  })

  test('that cannot be read blocks only its own connection, until a new choice', async () => {
    const { providerId, connectionId } = connection
    // Null stands where a change should be, which makes the record of this one connection
    // unreadable.
    await settings.update({ runtimeAccountChanges: { [providerId]: { [connectionId]: null } } })
    const other = { providerId: 'anthropic', connectionId: 'anthropic-claude' }
    // It has to throw, because null would mean that no change was ever begun.
    await expect(settings.readRuntimeAccountChange(connection)).rejects.toThrow(
      'The previous AI account change needs verification.',
    )
    expect(await settings.readRuntimeAccountChange(other)).toBeNull()
    // A new change replaces the unreadable record, and the connection can be read again.
    await settings.beginRuntimeAccountChange(makeChange())
    expect(await settings.readRuntimeAccountChange(connection)).toMatchObject(connection)
  })
})
