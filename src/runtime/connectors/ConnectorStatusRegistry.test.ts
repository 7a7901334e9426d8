/*
 * Checks on a real folder that old read receipts are deleted while the time of last use stays
 * available. Receipts are written through `recordRead`, cleared, and then compared with the files
 * left on disk.
 */
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { makeTestFolder } from '../../../test/support/makeTestFolder.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import type { ConnectorReceipt } from '../../shared/records/connectors.ts'
import { ConnectorStatusRegistry } from './ConnectorStatusRegistry.ts'

const daysAgo = (days: number) => new Date(Date.now() - days * 24 * 60 * 60_000).toISOString()

const makeReceipt = (occurredAt: string): ConnectorReceipt => ({
  schemaVersion: 1,
  receiptId: 'receipt',
  connectorId: 'gmail',
  accountId: 'mailbox',
  runtimeProviderId: 'anthropic',
  capability: 'email.read',
  runId: 'run',
  toolCallId: 'call',
  policyVersion: '1',
  toolNameHash: sha256Hex('search'),
  occurredAt,
  resultCount: null,
  evidenceHash: null,
  status: 'succeeded',
  message: 'Connector read completed.',
  durationMilliseconds: 1,
  externalAccountId: null,
  accountProviderFamily: null,
  accountRole: null,
})

test('receipts of reads go after a month, and when a source was last read stays known', async () => {
  const folder = await makeTestFolder()
  const registry = new ConnectorStatusRegistry(folder)
  // Called before anything is recorded, so clearing must also work where no receipt was ever
  // written.
  await registry.removeOldReceipts()
  // One day on either side of the 30-day mark, so only the second may survive.
  const [old, recent] = [daysAgo(31), daysAgo(29)]
  for (const time of [old, recent]) await registry.recordRead(makeReceipt(time))
  await registry.removeOldReceipts()
  // Both receipts share one id, so the time tells their files apart. Colons become hyphens:
  // `10:30:00` turns into `10-30-00`.
  const kept = [`${recent.replaceAll(':', '-')}-receipt.json`]
  expect(await readdir(join(folder, 'read-receipts'))).toEqual(kept)
  expect(await registry.lastUse()).toMatchObject({
    'anthropic:gmail': { lastSuccessfullyUsedAt: recent },
  })
})
