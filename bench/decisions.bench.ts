/*
 * Measures how long it takes to settle one maintenance decision in a store that already holds
 * many, against writing a file of the same size. It runs with 400 and with 4,000 decisions, each
 * in a workspace of its own, so a cost that grows faster than the file shows between the two
 * results.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { MaintenanceDecisionStore } from '../src/health/maintenance/MaintenanceDecisionStore.ts'
import { sha256Hex } from '../src/shared/node/sha256Hex.ts'
import { writeFileAtomically } from '../src/shared/node/storage/writeFileAtomically.ts'
import type { MaintenanceDecision } from '../src/shared/records/maintenanceDecisions.ts'
import { decisionAbout } from '../test/support/makeDecision.ts'
import { medianTimes, report } from './report.ts'

// The user answers one recommendation, beside all that memory reviews have made in some years.
const folder = mkdtempSync(join(tmpdir(), 'tavrin-bench-'))
process.on('exit', () => rmSync(folder, { recursive: true }))

for (const count of [400, 4000]) {
  const workspace = mkdtempSync(join(folder, 'work-'))
  const clock = { now: () => new Date() }
  const store = new MaintenanceDecisionStore({ workspace, clock, today: () => '2030-05-01' })
  await store.recordBatch(Array.from({ length: count }, (_, index) => makeDecision(index)))
  // Reading the file that the store has just written gives the plain write exactly the same text.
  const text = readFileSync(join(workspace, '.tav/maintenance/decisions.json'), 'utf8')
  let next = 0
  const settle = async () => {
    // The counter moves on with each call, so no decision is settled twice.
    const decision = await store.get(`decision-${next++}`)
    await store.resolve(decision, { disposition: 'leave-as-is' })
  }
  const write = () => writeFileAtomically(join(workspace, 'plain.json'), text)
  const [settled, written] = await medianTimes(15, settle, write)
  report(
    `Settling one of ${count} recommendations, against writing their file`,
    settled,
    written,
    5,
  )
}

function makeDecision(index: number): MaintenanceDecision {
  const documentId = `document-${index}`
  // The hash of the document's id serves as both revision and fingerprint, which keeps the
  // decisions distinct.
  const revision = sha256Hex(documentId)
  // Each decision is a second older than the one before it, so decision-0 is the newest.
  const now = new Date(Date.now() - index * 1000).toISOString()
  const subject = { documentId, path: `Notes/${documentId}.md`, revision }
  return decisionAbout(subject, {
    workspaceId: 'work',
    decisionId: `decision-${index}`,
    findingFingerprint: revision,
    recommendation: 'It has ended, as the note of the last meeting says.',
    createdAt: now,
    updatedAt: now,
  })
}
