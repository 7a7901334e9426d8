import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { evaluateMemoryHealth } from '../src/health-worker/rules/evaluateMemoryHealth.ts'
import type { WorkspaceFacts } from '../src/shared/health/healthProtocol.ts'
import { createLinkResolver } from '../src/shared/memory/LinkResolver.ts'
import type { MemoryDocument } from '../src/shared/memory/memoryDocument.ts'
import { sha256Hex } from '../src/shared/node/sha256Hex.ts'
import { MemoryRepository } from '../src/workspace/repository/MemoryRepository.ts'
import { makeWorkspace } from './makeWorkspace.ts'
import { medianTimes, report } from './report.ts'

const root = mkdtempSync(join(tmpdir(), 'tavrin-bench-'))
await makeWorkspace(root, 10_000)
const repository = new MemoryRepository()
await repository.open(root)
const documents = repository.snapshot()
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
// As the process gets them, so that nothing is known of their texts.
const copies = () => documents.map((document) => ({ ...document }))
const resolveAndHash = () => {
  const resolver = createLinkResolver(documents)
  for (const document of documents) {
    for (const link of document.links) resolver.resolve(link, document)
    sha256Hex(document.markdown)
  }
}
const evaluate = (memory: MemoryDocument[]) => evaluateMemoryHealth(memory, facts, new Date())
const [first, firstFloor] = await medianTimes(7, () => void evaluate(copies()), resolveAndHash)
report('The rules over 10,000 new documents, against resolving and hashing', first, firstFloor, 2)
const [again, floor] = await medianTimes(7, () => void evaluate(documents), resolveAndHash)
report('The rules after a change, against resolving and hashing', again, floor, 2)
rmSync(root, { recursive: true })
