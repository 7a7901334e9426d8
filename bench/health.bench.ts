/*
 * Measures what a health check of 10,000 documents costs, first the rules alone in this process,
 * then whole scans through the worker client with saving, and last the queries on the saved
 * findings. Resolving every link and hashing every text is the floor for rules and scans; a plain
 * SQL search is the floor for queries. The scans have to run before the findings database is
 * opened, since they fill it.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import Database from 'better-sqlite3'
import { MemoryHealthWorkerClient } from '../src/health/worker/MemoryHealthWorkerClient.ts'
import { evaluateMemoryHealth } from '../src/health-worker/rules/evaluateMemoryHealth.ts'
import { Services } from '../src/platform/system/Services.ts'
import type { WorkspaceFacts } from '../src/shared/health/healthProtocol.ts'
import { createLinkResolver } from '../src/shared/memory/LinkResolver.ts'
import type { DescribedDocument } from '../src/shared/memory/memoryDocument.ts'
import { memoryRoot } from '../src/shared/memory/workspaceLayout.ts'
import { sha256Hex } from '../src/shared/node/sha256Hex.ts'
import { MemoryRepository } from '../src/workspace/repository/MemoryRepository.ts'
import { makeWorkspace } from './makeWorkspace.ts'
import { medianTimes, report } from './report.ts'

// A repair holds the workspace until a scan has proven it, so the user waits for each scan.
const root = mkdtempSync(join(tmpdir(), 'tavrin-bench-'))
await makeWorkspace(root, 10_000)
const repository = new MemoryRepository()
await repository.open(root)
// Everybody has links that lead nowhere.
const withMissing = <D extends DescribedDocument>(document: D, index: number) => ({
  ...document,
  links: [...document.links, `Missing ${index}`],
})
/**
 * Both lists number the missing links by position, so the eighth document gets `Missing 7` and no
 * two documents in a list share such a link.
 */
const indexed = repository.snapshot().map(withMissing)
const documents = (await repository.readWhole(repository.snapshot())).map(withMissing)
const facts: WorkspaceFacts = {
  journalFolder: 'Journal',
  timezone: 'UTC',
  diagnostics: [],
  nameClashes: [],
  unresolvedTransactions: [],
  indexHealthy: true,
  protocolHealthy: true,
  expectedNow: null,
  currentNow: null,
}

/**
 * Built once and used again in each later evaluation, as it is when the documents stay the same
 * objects.
 */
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
  // Shallow copies are new objects with the same content, so nothing remembered for an earlier
  // object can be found again. The resolver is built anew for them too.
  const copies = documents.map((document) => ({ ...document }))
  evaluateMemoryHealth({ documents: copies, links: createLinkResolver(copies) }, facts, new Date())
}
const evaluateAgain = () => void evaluateMemoryHealth({ documents, links }, facts, new Date())
const [first, firstFloor] = await medianTimes(7, evaluateNew, resolveAndHash)
report('The rules over 10,000 new documents, against resolving and hashing', first, firstFloor, 2)
/**
 * Only the first round can meet `documents` as new, and a median of seven is not moved by one slow
 * round.
 */
const [again, floor] = await medianTimes(7, evaluateAgain, resolveAndHash)
report('The rules after a change, against resolving and hashing', again, floor, 2)

const place = {
  workspaceRoot: root,
  deviceKey: 'bench',
  snapshotFolder: join(root, 'snapshots'),
}
/**
 * `dist` is looked up from the current directory, so the bench has to be started in the folder
 * that holds it.
 */
const health = new MemoryHealthWorkerClient(new Services(resolve('dist')), place, repository)
const scan = () =>
  health.scan(indexed, {
    runId: crypto.randomUUID(),
    workspaceId: 'bench',
    trigger: 'repair',
    scanMode: 'incremental',
    startedAt: new Date().toISOString(),
    changedPaths: [],
    facts,
    invalidation: null,
  })
// The first finds everything new, the second finds it all again.
await scan()
await scan()

let round = 0
/**
 * Each round changes another document, starting with index 1. The file and its revision in
 * `indexed` change together, and as `changedPaths` stays empty, that revision is the only sign of
 * the change that the call carries.
 */
const scanAfterChange = async () => {
  const document = indexed[++round]!
  const file = join(root, memoryRoot, document.path)
  const text = `${readFileSync(file, 'utf8')}\nAnother line.\n`
  writeFileSync(file, text)
  indexed[round] = { ...document, revision: sha256Hex(text) }
  await scan()
}
const [scanning, scanFloor] = await medianTimes(7, scanAfterChange, resolveAndHash)
report('A scan after a change, saved, against resolving and hashing', scanning, scanFloor, 3)

/**
 * A read-only connection does not create a missing file, so this would throw before the first scan
 * has been saved.
 */
const database = new Database(join(root, '.tav/health/bench/health.sqlite'), { readonly: true })
/**
 * `instr` finds the text at any place in the column, so an ordinary index cannot narrow the rows.
 */
const rows = database.prepare(
  'SELECT json FROM findings WHERE instr(searchable, ?) ORDER BY position, rule_id, fingerprint LIMIT 51',
)
for (const text of ['missing 99', 'nowhere']) {
  const search = () => health.query({ text }).then(() => {})
  const [page, bare] = await medianTimes(15, search, () => void rows.all(text))
  report(`Findings with “${text}”, against the bare rows`, page, bare, 2)
}
const next = () => health.repairableFindings(1).then(() => {})
const [choosing, query] = await medianTimes(15, next, () => void rows.all('duplicate'))
report('Choosing the next repair, against one search', choosing, query, 2)

// Both users of the database let go of it before the workspace around it is deleted.
database.close()
await health.dispose()
rmSync(root, { recursive: true })
