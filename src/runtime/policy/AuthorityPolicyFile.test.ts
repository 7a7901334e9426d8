import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, onTestFinished, test } from 'vitest'
import type { ConnectorAuthority } from '../../shared/records/actionPolicy.ts'
import { buildDefaultPolicy } from '../../workspace/buildDefaultPolicy.ts'
import { AuthorityPolicyFile } from './AuthorityPolicyFile.ts'
import { rightsDigest } from './grantedRights.ts'

let folder: string
let policy: AuthorityPolicyFile

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'policy-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  policy = new AuthorityPolicyFile(folder)
})

const write = async (changes: object) => {
  await mkdir(join(folder, '.tav'), { recursive: true })
  const text = JSON.stringify({ ...buildDefaultPolicy('/old/place'), ...changes })
  await writeFile(join(folder, '.tav/policy.json'), text)
}
const mail = (connectorId: string, writeEnabled: boolean): ConnectorAuthority => ({
  connectorId,
  enabled: true,
  readEnabled: true,
  writeEnabled,
})

test('a moved workspace has rights in its own folder and none in its old one', async () => {
  await write({ authorizedRoots: ['/old/place', '/shared'] })
  expect((await policy.readPolicy()).authorizedRoots).toEqual([folder, '/shared'])
})

test('what somebody else has allowed counts only once this user allows it', async () => {
  const stored = {
    authorizedRoots: ['/old/place', '/home/ada'],
    allowedRecipients: ['eve@example.com'],
    connectorAuthorities: [mail('gmail', true)],
    globalPaused: true,
  }
  await write(stored)
  const own = new Set<string>()
  const open = (workspaceId: string) =>
    new AuthorityPolicyFile(folder, {
      includes: (policy) => own.has(rightsDigest(workspaceId, policy)),
      add: async (policy) => void own.add(rightsDigest(workspaceId, policy)),
    })
  const foreign = open('one')
  expect(await foreign.readPolicy()).toMatchObject({
    authorizedRoots: [folder],
    allowedRecipients: [],
    connectorAuthorities: [mail('gmail', false)],
    localTools: { commandExecutionEnabled: false },
    globalPaused: true,
  })
  expect(await foreign.hasForeignRights()).toBe(true)

  // From now on the file holds what this user has set, and nothing else.
  const allowed = await foreign.updateConnectorAuthority(mail('gmail', true))
  expect(allowed).toMatchObject({
    allowedRecipients: [],
    connectorAuthorities: [mail('gmail', true)],
  })
  expect(await foreign.hasForeignRights()).toBe(false)
  expect(await open('one').readPolicy()).toEqual(allowed)
  expect(await open('another').hasForeignRights()).toBe(true)
})

test('a policy of an earlier release gains what came since, and keeps its choices', async () => {
  await write({
    enabledCapabilities: ['calendar.create'],
    authorizedAccounts: ['claude-ai:gmail', 'mine'],
    connectorAuthorities: [mail('microsoft-365', true), mail('microsoft-mail', false)],
  })
  const { enabledCapabilities, authorizedAccounts, connectorAuthorities } =
    await policy.readPolicy()
  expect(enabledCapabilities).toEqual(expect.arrayContaining(['calendar.create', 'files.read']))
  expect(authorizedAccounts).toEqual(['mine', expect.any(String), expect.any(String)])
  expect(connectorAuthorities).toEqual([
    mail('microsoft-calendar', true),
    mail('microsoft-mail', false),
  ])

  await write({ connectorAuthorities: undefined })
  expect((await policy.readPolicy()).connectorAuthorities).toHaveLength(5)
})

test('changes made at the same moment all count', async () => {
  await write({})
  const { memoryMaintenance, localTools } = await policy.readPolicy()
  await Promise.all([
    policy.updateConnectorAuthority(mail('gmail', true)),
    policy.updatePolicy({
      allowedRecipients: [' Ann@Example.com', 'ann@example.com', ''],
      allowedDomains: [' @Partner.org', 'partner.org'],
      communicationDailyLimit: 3,
      calendarMutationDailyLimit: 4,
      globalPaused: true,
      memoryMaintenance,
      localTools,
    }),
    policy.updateConnectorAuthority({ ...mail('browser-research', true), enabled: false }),
  ])
  const changed = await policy.readPolicy()
  expect(changed).toMatchObject({
    allowedRecipients: ['ann@example.com'],
    allowedDomains: ['partner.org'],
    communicationDailyLimit: 3,
    globalPaused: true,
    connectorAuthorities: expect.arrayContaining([
      mail('gmail', true),
      mail('browser-research', true),
    ]),
  })
  expect(changed.version).toBe(`policy-${Date.parse(changed.validFrom)}`)
  expect(policy.policySnapshot()).toEqual(changed)
})

test('without a readable file nothing is allowed, and nothing is written', async () => {
  await expect(policy.readPolicy()).rejects.toThrow('temporarily unavailable')
  await write({ communicationDailyLimit: -1 })
  const damaged = await readFile(join(folder, '.tav/policy.json'), 'utf8')
  await expect(policy.readPolicy()).rejects.toThrow('policy.json is damaged')
  await expect(policy.updateConnectorAuthority(mail('gmail', true))).rejects.toThrow()
  expect(await readFile(join(folder, '.tav/policy.json'), 'utf8')).toBe(damaged)
  expect(policy.policySnapshot()).toBeNull()
})
