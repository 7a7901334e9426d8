import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import Database from 'better-sqlite3'
import { MemoryHealthWorkerClient } from '../src/health/worker/MemoryHealthWorkerClient.ts'
import { evaluateMemoryHealth } from '../src/health-worker/rules/evaluateMemoryHealth.ts'
import { Services } from '../src/platform/system/Services.ts'
import type { WorkspaceFacts } from '../src/shared/health/healthProtocol.ts'
import { createLinkResolver } from '../src/shared/memory/LinkResolver.ts'
import type { MemoryDocument } from '../src/shared/memory/memoryDocument.ts'
import { sha256Hex } from '../src/shared/node/sha256Hex.ts'
import { MemoryRepository } from '../src/workspace/repository/MemoryRepository.ts'
import { makeWorkspace } from './makeWorkspace.ts'
import { medianTimes, report, timeOf } from './report.ts'

// A repair holds the workspace until a scan has proven it, so the user waits for each scan.
const root = mkdtempSync(join(tmpdir(), 'tavrin-bench-'))
await makeWorkspace(root, 10_000)
const repository = new MemoryRepository()
await repository.open(root)
// Everybody has links that lead nowhere.
const documents = repository
  .snapshot()
  .map((document, index) => ({ ...document, links: [...document.links, `Missing ${index}`] }))
const facts: WorkspaceFacts = {
  journalFolder: 'Journal',
  diagnostics: [],
  nameClashes: [],
  unresolvedTransactions: [],
  indexHealthy: true,
  protocolHealthy: true,
  expectedNow: null,
  currentNow: null,
}

const links = createLinkResolver(documents)
const resolveAndHash = () => {
  const resolver = createLinkResolver(documents)
  for (const document of documents) {
    for (const link of document.links) resolver.resolve(link, document)
    sha256Hex(document.markdown)
  }
}
// Nothing is known yet of new documents, and nearly all after a change of one.
const evaluateNew = () => {
  const copies = documents.map((document) => ({ ...document }))
  evaluateMemoryHealth({ documents: copies, links: createLinkResolver(copies) }, facts, new Date())
}
const evaluateAgain = () => void evaluateMemoryHealth({ documents, links }, facts, new Date())
const [first, firstFloor] = await medianTimes(7, evaluateNew, resolveAndHash)
report('The rules over 10,000 new documents, against resolving and hashing', first, firstFloor, 2)
const [again, floor] = await medianTimes(7, evaluateAgain, resolveAndHash)
report('The rules after a change, against resolving and hashing', again, floor, 2)

const health = new MemoryHealthWorkerClient(new Services(resolve('dist')), {
  workspaceRoot: root,
  deviceKey: 'bench',
  snapshotFolder: join(root, 'snapshots'),
})
const scan = (memory: MemoryDocument[]) =>
  health.scan(memory, {
    runId: crypto.randomUUID(),
    workspaceId: 'bench',
    trigger: 'repair',
    scanMode: 'incremental',
    startedAt: new Date().toISOString(),
    changedPaths: [],
    facts,
    invalidation: null,
  })
await health.current()
const delay = monitorEventLoopDelay({ resolution: 1 })
delay.enable()
console.log(
  'first scan',
  await timeOf(() => void 0),
  await timeOf(async () => void (await scan(documents))),
  'longest hold',
  delay.max / 1e6,
)
for (let i = 0; i < 5; i++) {
  delay.reset()
  const changed = documents.map((d, index) =>
    index === i ? { ...d, revision: sha256Hex(`${i}`) } : d,
  )
  console.log(
    'scan',
    await timeOf(async () => void (await scan(changed))),
    'longest hold',
    delay.max / 1e6,
  )
}
for (const text of ['m', 'mi', 'missing 99', 'zzzz', ''])
  console.log('query', text, await timeOf(async () => void (await health.query({ text }))))
console.log('repairable', await timeOf(async () => void (await health.repairableFindings(1))))
const db = new Database(join(root, '.tav/health/bench/health.sqlite'))
console.log(db.prepare('select count(*), sum(length(json)) from findings').get())
await health.dispose()
rmSync(root, { recursive: true })
