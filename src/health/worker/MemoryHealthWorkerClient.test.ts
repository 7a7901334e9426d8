/*
 * Tests the client of the health process against a real process forked from the build, with its
 * database and exceptions file in a test folder. openHealth gives each test a client and helpers;
 * scan writes the documents into the vault before it hands them over, while scanIndexed leaves the
 * files alone, so that index and disk may differ. The tests follow findings over several scans and
 * feed receipts, judgments and exceptions back in between, so the order of the calls within a test
 * matters.
 */
import { execFileSync } from 'node:child_process'
import { mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import Database from 'better-sqlite3'
import { beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { makeTestFolder } from '../../../test/support/makeTestFolder.ts'
import { memoryDocument } from '../../../test/support/memoryDocument.ts'
import { openMemory } from '../../../test/support/openMemory.ts'
import { Services } from '../../platform/system/Services.ts'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { toIndexedDocument } from '../../shared/memory/indexedDocument.ts'
import type { IndexedDocument, MemoryDocument } from '../../shared/memory/memoryDocument.ts'
import { findingBasis, repairAttemptKey } from '../../shared/node/health/findingIdentity.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import type { DiagnosticRecord } from '../../shared/records/diagnostics.ts'
import type { HealthAdjudication } from '../../shared/records/healthAdjudication.ts'
import type {
  HealthException,
  HealthFinding,
  RepairReceipt,
} from '../../shared/records/memoryHealth.ts'
import { MemoryRepository } from '../../workspace/repository/MemoryRepository.ts'
import { MemoryHealthWorkerClient } from './MemoryHealthWorkerClient.ts'

/**
 * Only Now.md is out of order here: its current text differs from the expected one, so scans with
 * these facts report now.drift, and a test must reckon with it beside its own findings.
 */
const facts = {
  journalFolder: 'Journal',
  timezone: 'UTC',
  diagnostics: [],
  nameClashes: [],
  unresolvedTransactions: [],
  indexHealthy: true,
  protocolHealthy: true,
  expectedNow: 'Now',
  currentNow: 'Then',
}

beforeAll(() => void execFileSync(process.execPath, ['scripts/build.js']))

/**
 * A test that has opened a memory passes its root as the folder, so that the process reads the
 * same vault; others get an empty folder.
 */
async function openHealth(memory = new MemoryRepository(), folder?: string) {
  const services = new Services(resolve('dist'))
  // The spy still forks for real; it lets a test count the processes and find the pid of the
  // first.
  const forks = vi.spyOn(services, 'fork')
  const workspaceRoot = folder ?? (await makeTestFolder())
  // Kept apart so that a test can open a second client on the same folder once the first is
  // disposed of.
  const start = () => {
    const snapshotFolder = join(workspaceRoot, 'snapshots')
    const place = { workspaceRoot, deviceKey: 'device', snapshotFolder }
    const health = new MemoryHealthWorkerClient(services, place, memory)
    onTestFinished(() => health.dispose())
    return health
  }
  const health = start()
  const scanIndexed = (documents: IndexedDocument[], worker = health) =>
    worker.scan(documents, {
      runId: crypto.randomUUID(),
      workspaceId: 'workspace',
      trigger: 'manual',
      scanMode: 'full',
      startedAt: new Date().toISOString(),
      changedPaths: [],
      facts,
      invalidation: null,
    })
  const scan = async (documents: MemoryDocument[], worker = health) => {
    await mkdir(join(workspaceRoot, 'vault/Notes'), { recursive: true })
    const indexed = documents.map(async (document) => {
      const { path, markdown } = document
      // The file must be there before the scan, which judges a document by what is on disk and
      // leaves out one that is missing.
      await writeFile(join(workspaceRoot, 'vault', path), markdown)
      return toIndexedDocument(document, markdown, [])
    })
    return scanIndexed(await Promise.all(indexed), worker)
  }
  /** What became of each finding, by the title of its rule. */
  const lives = async () => {
    // Two findings of one rule would share a key and the later would win, so this suits only tests
    // with one finding for each rule.
    const { items } = await health.query({})
    return Object.fromEntries(
      items.map(({ ruleId, state, delta }) => [ruleId.replace('memory.', ''), [state, delta]]),
    )
  }
  return {
    health,
    start,
    scan,
    scanIndexed,
    lives,
    forks,
    folder: join(workspaceRoot, '.tav/health'),
  }
}

/**
 * Lonely yields relationship.orphan, a candidate, and Broken yields link.unresolved, which is
 * certain. The copies differ in their path alone and so yield content.exact-duplicate.
 */
const lonely = memoryDocument('Notes/Lonely.md', 'No links')
const broken = memoryDocument('Notes/Broken.md', '[[Nobody]]')
const copies = ['Notes/Plan.md', 'Notes/Plan copy.md'].map((path) =>
  memoryDocument(path, 'Go to [[Broken]]'),
)

const findingOf = async (health: MemoryHealthWorkerClient, ruleId: string) =>
  (await health.query({ ruleIds: [`memory.${ruleId}`] })).items[0]!

/**
 * Without changes this is a failed repair with nothing to undo. Its attempt key is derived from
 * the finding as passed in, which ties the receipt to that state of the documents.
 */
function makeReceipt(finding: HealthFinding, changes: Partial<RepairReceipt> = {}): RepairReceipt {
  return {
    schemaVersion: 1,
    receiptId: crypto.randomUUID(),
    findingFingerprint: finding.fingerprint,
    attemptKey: repairAttemptKey(finding),
    policyVersion: 'one',
    status: 'failed',
    mutations: [],
    undoTokens: [],
    postconditionPassed: false,
    occurredAt: new Date().toISOString(),
    message: '',
    ...changes,
  }
}

test('a finding is new, persists, is settled, and comes back; an exception hides it', async () => {
  const { health, scan, lives } = await openHealth()
  // The 2 certain findings are now.drift and link.unresolved, the candidate is the orphan. On a
  // first scan all of them are new.
  const { counts, deltaCounts, baselineReset } = await scan([lonely, broken])
  expect({ counts, baselineReset }).toEqual({
    counts: { certain: 2, candidate: 1, coverage: 0 },
    baselineReset: false,
  })
  expect(deltaCounts.new).toEqual(counts)
  const first = await findingOf(health, 'link.unresolved')

  await scan([lonely])
  expect(await lives()).toEqual({
    'now.drift': ['open', 'persisting'],
    'link.unresolved': ['resolved', 'resolved'],
    'relationship.orphan': ['open', 'persisting'],
  })
  // The settled finding keeps the time of the scan that last saw it; the scan that missed it does
  // not count as a sighting.
  expect(await health.finding(first.fingerprint)).toMatchObject({
    lastSeenAt: first.lastSeenAt,
    resolution: 'No longer emitted by the rule.',
  })

  // Names a rule and a path instead of one fingerprint. The path is in lower case although the
  // file is Notes/Lonely.md, so case must not matter for the match.
  const exception: HealthException = {
    schemaVersion: 1,
    exceptionId: 'one',
    ruleId: 'memory.relationship.orphan',
    findingFingerprint: null,
    subjectPath: 'notes/lonely.md',
    target: null,
    reason: 'It stands alone.',
    createdBy: 'user',
    createdAt: new Date().toISOString(),
    expiresAt: null,
  }
  await health.writeExceptions([exception])
  await scan([lonely, broken])
  expect(await lives()).toMatchObject({
    'link.unresolved': ['open', 'reopened'],
    'relationship.orphan': ['suppressed', 'persisting'],
  })
  // A finding that comes back is the same one as before and keeps the time when it was first seen.
  expect((await findingOf(health, 'link.unresolved')).firstSeenAt).toBe(first.firstSeenAt)

  // An exception that has expired stays in the list but hides nothing.
  await health.writeExceptions([{ ...exception, expiresAt: '2020-01-01T00:00:00Z' }])
  await scan([lonely])
  // After the second scan the orphan is persisting again, and the broken link, missing from both
  // scans, is no longer in the answer at all.
  await scan([lonely])
  expect(await lives()).toEqual({
    'now.drift': ['open', 'persisting'],
    'relationship.orphan': ['open', 'persisting'],
  })
})

test('a document that has changed since it was indexed is judged as it is now', async () => {
  const { memory, root, write } = await openMemory({ 'Notes/A.md': '[[Now]]', 'Notes/B.md': 'B' })
  const { health, scanIndexed } = await openHealth(memory, root)
  const missing = async () => {
    const { items } = await health.query({ ruleIds: ['memory.link.unresolved'], states: ['open'] })
    return items.map(({ linkTarget, subjects }) => [linkTarget, subjects[0]!.revision])
  }
  const text = '---\ntitle: New\n---\n[[Nobody]] and [[B]]'
  await write('Notes/A.md', text)
  await rm(join(root, 'vault/Notes/B.md'))
  // The snapshot still lists B.md, which is gone from the disk, hence one scanned document less.
  const { scannedDocuments } = await scanIndexed(memory.snapshot())
  expect(scannedDocuments).toBe(memory.snapshot().length - 1)
  // B has become unresolved along with Nobody, and both carry the hash of the whole new text,
  // front matter included.
  expect((await missing()).sort()).toEqual(['B', 'Nobody'].map((name) => [name, sha256Hex(text)]))

  // Whatever was cut off, the next scan has the documents that it is meant for.
  await write('Notes/A.md', '[[Somebody]]')
  // Fails a single read, which makes this scan reject halfway; the scan after it must not build on
  // what was left behind.
  vi.spyOn(memory, 'readWhole').mockRejectedValueOnce(new Error('The drive is away.'))
  await expect(scanIndexed(memory.snapshot())).rejects.toThrow('away')
  await rm(join(root, 'vault/Notes/A.md'))
  await write('Notes/B.md', 'B')
  await memory.refreshFilesystemChanges([{ type: 'deleted', relativePath: 'Notes/A.md' }])
  await scanIndexed(memory.snapshot())
  // A.md held the unresolved links, so with it gone none may stay open, neither from the first
  // scan nor from the one that failed.
  expect(await missing()).toEqual([])
})

test('a scan between reading and writing the exceptions hides no change from elsewhere', async () => {
  const { health, scan, folder } = await openHealth()
  await health.writeExceptions([])
  // Still an empty list, but written differently: what counts as a change is the text of the file,
  // not its meaning.
  await writeFile(join(folder, 'exceptions.json'), '[ ]')
  await scan([lonely])
  // The scan has read the new text, yet that must not make it known to the writer, or a change
  // from elsewhere would be overwritten unseen.
  await expect(health.writeExceptions([])).rejects.toMatchObject({ code: 'conflict' })
  // Listing the exceptions does make the present text known, so the same write succeeds
  // afterwards.
  expect(await health.listExceptions()).toEqual([])
  await health.writeExceptions([])

  await writeFile(join(folder, 'exceptions.json'), '[')
  // A file that cannot be parsed stops the scan and is named in the error, instead of passing for
  // a list without exceptions.
  await expect(scan([lonely])).rejects.toThrow('exceptions.json')
})

test('a repair is made by itself once for each state of its documents, unless the user undid it', async () => {
  const { health, scan } = await openHealth()
  const repairable = async (except?: string[]) =>
    (await health.repairableFindings(10, except)).map(({ ruleId }) => ruleId.replace('memory.', ''))
  await scan([...copies, broken])
  // The unresolved link is missing here: it is certain, but no repair is made for it without a
  // judgment.
  expect(await repairable()).toEqual(['content.exact-duplicate', 'now.drift'])
  const [duplicate, drift] = await health.repairableFindings(10)
  expect(await repairable([drift!.fingerprint])).toEqual(['content.exact-duplicate'])

  const undoTokens = ['change-1', 'change-2']
  // Both receipts say 'failed' and carry the same two tokens, so taking back one token concerns
  // both repairs.
  for (const finding of [duplicate!, drift!])
    await health.recordRepair(makeReceipt(finding, { undoTokens }))
  // Now.md changes all the time.
  expect(await repairable()).toEqual(['now.drift'])

  // A token that belongs to no receipt changes nothing; one of the two real tokens is enough to
  // free the repair again.
  await health.repairsTakenBack(['another change'])
  expect(await repairable()).toEqual(['now.drift'])
  await health.repairsTakenBack(['change-2'])
  expect(await repairable()).toEqual(['content.exact-duplicate', 'now.drift'])
  // One that did not help is tried no more, whoever settles what it has left.
  await health.recordRepair(makeReceipt(duplicate!, { status: 'rolled-back', undoTokens: ['3'] }))
  // Taking back a repair that was rolled back does not free it, unlike the failed one above.
  await health.repairsTakenBack(['3'])
  expect(await repairable()).toEqual(['now.drift'])

  // One more character gives both copies a new revision, so this is a new state and the repair may
  // be tried again.
  const edited = copies.map((copy) => memoryDocument(copy.path, 'Go to [[Broken]]!'))
  await scan([...edited, broken])
  expect(await repairable()).toEqual(['content.exact-duplicate', 'now.drift'])
  // With a limit of 1 the duplicate comes, as it stands before now.drift in the order checked
  // above.
  const [{ fingerprint }] = (await health.repairableFindings(1)) as [HealthFinding]
  await health.leaveToUser(fingerprint, true)
  expect(await repairable()).toEqual(['now.drift'])
  expect(await health.isLeftToUser(fingerprint)).toBe(true)
  // Nor are they combined because there is one more of them.
  await scan([...edited, memoryDocument('Notes/Plan 3.md', 'Go to [[Broken]]!'), broken])
  // A third copy joins the group, and still the choice of the user for the first two holds.
  expect(await repairable()).toEqual(['now.drift'])
  await scan([...edited, broken])
  await health.leaveToUser(fingerprint, false)
  expect(await repairable()).toEqual(['content.exact-duplicate', 'now.drift'])
})

test('the history has the last repair of each finding, and first what can be undone', async () => {
  const { health, scan } = await openHealth()
  await scan([...copies, broken])
  const [duplicate, drift] = (await health.repairableFindings(10)) as [HealthFinding, HealthFinding]
  const at = (minute: number) => ({
    receiptId: `${minute}`,
    occurredAt: `2030-01-01T00:0${minute}:00Z`,
  })
  // Recorded out of order on purpose: the last repair is the one with the latest occurredAt, here
  // '3', not the one recorded last.
  for (const minute of [3, 1, 2]) await health.recordRepair(makeReceipt(drift, at(minute)))
  await health.recordRepair(makeReceipt(duplicate, { ...at(0), status: 'succeeded' }))
  // The succeeded repair comes first although it is the oldest, and the drift appears once with
  // its latest receipt.
  expect((await health.recentRepairs(20)).map(({ receiptId }) => receiptId)).toEqual(['0', '3'])
  // A receipt that the history passes over can still be found by its id.
  expect(await health.repair('2')).toMatchObject({ findingFingerprint: drift.fingerprint })
})

function judge(
  finding: HealthFinding,
  changes: Partial<HealthAdjudication> = {},
): HealthAdjudication {
  // The judgment names the path and revision of the first subject, so it holds for this state of
  // the document only. The excerpt 'No' occurs in the texts of both Lonely and Broken.
  const { path, revision } = finding.subjects[0] as { path: string; revision: string }
  return {
    reviewVersion: 4,
    findingFingerprint: finding.fingerprint,
    findingBasis: findingBasis(finding),
    reviewedSubjects: [{ path, revision }],
    judgment: 'benign',
    confidence: 'medium',
    rationale: 'It is meant so.',
    evidence: [{ path, revision, excerpt: 'No' }],
    operations: [],
    ...changes,
  }
}

test('a judgment settles a finding until its document changes', async () => {
  const { health, scan, lives } = await openHealth()
  await scan([lonely, broken])
  const [link, orphan] = [
    await findingOf(health, 'link.unresolved'),
    await findingOf(health, 'relationship.orphan'),
  ]
  const reviews = async () => (await health.query({})).review
  // Two findings await the AI, the link and the orphan; now.drift is not among them.
  expect(await reviews()).toMatchObject({ awaitingAI: 2, unresolved: 0, cleared: 0 })
  // Being less than sure, the AI may settle only what is a suspicion.
  await health.recordAdjudications([judge(link), judge(orphan)])
  // The same benign judgment of medium confidence clears the orphan, a candidate, but leaves the
  // certain link unresolved.
  expect(await reviews()).toMatchObject({ awaitingAI: 0, unresolved: 1, cleared: 1 })
  await scan([lonely, broken])
  expect(await lives()).toMatchObject({
    'link.unresolved': ['open', 'persisting'],
    'relationship.orphan': ['resolved', 'persisting'],
  })

  // The new text has another revision than the one judged, so the old judgment no longer settles
  // the orphan and it waits for the AI again.
  await scan([memoryDocument(lonely.path, 'Still no links'), broken])
  expect(await lives()).toMatchObject({ 'relationship.orphan': ['open', 'reopened'] })
  expect(await reviews()).toMatchObject({ awaitingAI: 1, unresolved: 1, cleared: 0 })
})

test('the AI judges each state once, unless its repair was taken back, and never what the user undid', async () => {
  const { health, scan } = await openHealth()
  const documents = [lonely, broken]
  await scan(documents)
  const waiting = async (only?: string[]) =>
    (await health.findingsToJudge(10, only)).map(({ ruleId }) => ruleId.replace('memory.', ''))
  const [link, orphan] = (await health.findingsToJudge(10)) as [HealthFinding, HealthFinding]
  expect(await waiting()).toEqual(['link.unresolved', 'relationship.orphan'])
  expect(await waiting([orphan.fingerprint])).toEqual(['relationship.orphan'])
  // Remembered to show further down that the same open work gives the same revision.
  const work = await health.openWorkRevision({ withJudgments: true })

  const repaired = makeReceipt(link, {
    status: 'succeeded',
    postconditionPassed: true,
    undoTokens: ['change-1'],
  })
  await health.recordRepair(repaired)
  const { receiptId: repairReceiptId } = repaired
  await health.recordAdjudications([
    judge(link, { judgment: 'repair', confidence: 'high', repairReceiptId }),
    judge(orphan, { reviewIncomplete: true }),
  ])
  // Somebody has brought the old text back.
  await scan(documents)
  // The link is back in the very state that was judged and repaired, so it is not judged again.
  // The orphan still waits, because its review was incomplete.
  expect(await waiting()).toEqual(['relationship.orphan'])
  await health.repairsTakenBack(['change-1'])
  expect(await waiting()).toEqual(['link.unresolved', 'relationship.orphan'])
  // Equal to the value from before the repair: with the repair taken back, the open work is the
  // same as then.
  expect(await health.openWorkRevision({ withJudgments: true })).toBe(work)

  await health.leaveToUser(link.fingerprint, true)
  expect(await waiting()).toEqual(['relationship.orphan'])
  // The link has moved from the work of the AI to that of the user; the orphan is the one left to
  // judge.
  expect(await health.openWork()).toEqual({ toJudge: 1, needsUser: 1, failedRepairs: 0 })
})

test('a finding out of bounds is left out and recorded, and the others are there', async () => {
  const recorded: unknown[] = []
  const receive = (record: unknown) => recorded.push((record as DiagnosticRecord).event)
  diagnostics.install({ emit() {}, capture() {}, receive })
  // The diagnostics are shared by the whole module, so the receiver is replaced afterwards, or
  // later tests would go on filling this list.
  onTestFinished(() => diagnostics.install({ emit() {}, capture() {} }))
  const { health, scan } = await openHealth()
  // A link target of 15,000 characters, which makes one finding too large while the link to Nobody
  // stays within bounds.
  const row = '1 '.repeat(7500)
  await scan([memoryDocument('Notes/Numbers.md', `[[${row}]] [[Nobody]]`)])
  const { items } = await health.query({ ruleIds: ['memory.link.unresolved'] })
  expect(items.map(({ linkTarget }) => linkTarget)).toEqual(['Nobody'])
  // Polls, because the record need not have arrived by the time the scan resolves.
  await expect.poll(() => recorded).toContain('maintenance.failed')
})

test('findings are searched as plain text and come in pages', async () => {
  const { health, scan } = await openHealth()
  // In a search where % stood for any text, '100% done' would also find '100 done'; the pair shows
  // that it is taken literally.
  const names = ['100% done', '100 done', 'A', 'B', 'C']
  await scan(names.map((name) => memoryDocument(`Notes/${name}.md`, `Of ${name}`)))
  // The cursor is an offset written as text: 5 findings in pages of 2 give the cursors '2' and
  // '4', and null after the last one.
  const page = (cursor: string | null) =>
    health.query({ evidenceClasses: ['candidate'], limit: 2, cursor })
  const pages = [await page(null), await page('2'), await page('4')]
  expect(pages.map(({ items, nextCursor }) => [items.length, nextCursor])).toEqual([
    [2, '2'],
    [2, '4'],
    [1, null],
  ])
  // A negative cursor is treated as the start.
  expect((await page('-3')).items).toEqual(pages[0]!.items)
  // The blank in front and the capitals must not matter for the search.
  const { items } = await health.query({ text: ' 100% DONE' })
  expect(items.map(({ subjects }) => subjects[0]!.path)).toEqual(['Notes/100% done.md'])
})

test('a killed process gets all documents anew, and its results are still there', async () => {
  const { health, scan, forks } = await openHealth()
  await scan([lonely, broken])
  await health.recordRepair(makeReceipt(await findingOf(health, 'now.drift')))
  process.kill(forks.mock.results[0]!.value.pid, 'SIGKILL')
  // Asking for the report is enough to bring up a new process; the report of the 2 documents comes
  // from what the killed one had stored.
  await expect.poll(() => health.current().then((report) => report?.scannedDocuments)).toBe(2)
  expect(forks).toHaveBeenCalledTimes(2)
  expect(await health.recentRepairs(1)).toHaveLength(1)
  // The two certain findings, now.drift and the unresolved link, are persisting and not new, so
  // the new process knows them from the earlier scan.
  expect((await scan([lonely, broken])).deltaCounts.persisting.certain).toBe(2)
})

test.each([
  { name: 'all', from: 0 },
  { name: 'a part that opening does not read', from: 0.5 },
])(
  'a database is set aside when $name of it is damaged, and the next scan works',
  async ({ from }) => {
    const { health, start, scan, folder } = await openHealth()
    await scan([lonely, broken])
    // The client must let go of the database before the test opens it and writes over it.
    await health.dispose()
    const device = join(folder, 'device')
    const file = join(device, 'health.sqlite')
    // Takes in the log, from which the file would be mended.
    const database = new Database(file)
    database.pragma('wal_checkpoint(TRUNCATE)')
    database.close()
    const content = await readFile(file)
    // fill changes the buffer itself, so content is the damaged text from here on, and the last
    // check compares with that. With from at 0.5 the first half stays intact and the file may
    // still open.
    await writeFile(file, content.fill('?', content.length * from))

    const again = start()
    // Damage found on opening lets this scan succeed, damage found later makes it fail with that
    // message; both are accepted, but the second scan has to work.
    await scan([lonely], again).catch(({ message }) => expect(message).toMatch('been set aside'))
    expect((await scan([lonely], again)).scannedDocuments).toBe(1)
    const [aside] = (await readdir(device)).filter((name) => /corrupt-\d+$/.test(name))
    // The damaged file is kept byte for byte under its new name.
    expect(await readFile(join(device, aside!))).toEqual(content)
  },
)
