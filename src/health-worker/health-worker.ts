/*
 * Answers requests about the health of one workspace's memory, with the documents held in the
 * process and the results in a store. A call of initialize has to come first, as it sets the
 * location and the store that the others rely on. Then updateDocuments brings the copy of the
 * documents up to date, and scan judges that copy and saves what it finds. The handlers that need
 * the store go through inStore, which looks it up anew for each request and replaces it when
 * damaged.
 */
import { join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { serveRequests } from '../platform/service/serveRequests.ts'
import { ProductError } from '../shared/errors/ProductError.ts'
import { healthProtocol } from '../shared/health/healthProtocol.ts'
import { KeyedSerialQueue } from '../shared/KeyedSerialQueue.ts'
import { memoryRoot } from '../shared/memory/workspaceLayout.ts'
import { sourceSnapshotHash } from '../shared/node/health/sourceSnapshotHash.ts'
import { readUnchanged } from '../shared/node/memory/readUnchanged.ts'
import { isDamage } from '../shared/node/storage/openDatabase.ts'
import { MemoryCopy } from './MemoryCopy.ts'
import { evaluateMemoryHealth } from './rules/evaluateMemoryHealth.ts'
import { HealthReportStore, type StoreLocation } from './store/HealthReportStore.ts'
import { isCarriedOut } from './store/judgments.ts'

// The process that checks the memory of one workspace and keeps what it finds.

let memory = new MemoryCopy()
const updates = new KeyedSerialQueue()
/**
 * Kept beside the store, so that a damaged one can be replaced from the same settings.
 */
let location: StoreLocation | undefined
let store: HealthReportStore | undefined

serveRequests('health', {
  protocol: healthProtocol,
  handlers: {
    initialize(given) {
      // A second call would otherwise leave the earlier store open.
      store?.close()
      location = given
      store = new HealthReportStore(given)
      return null
    },

    // Documents in whole are taken as they come, while those in indexed are read from the disk.
    // One that comes back without its text is not entered: its path goes into the answer, and the
    // copy keeps whatever it had for it.
    updateDocuments({ indexed, whole, removedPaths }) {
      // In turn: an update of which nobody waits for the end must not undo the next one.
      return updates.run('memory', async () => {
        const changed = [...whole]
        const outdated: string[] = []
        const root = join(location!.workspaceRoot, memoryRoot)
        for await (const batch of readUnchanged(root, indexed))
          for (const document of batch)
            if ('markdown' in document) changed.push(document)
            else outdated.push(document.path)
        // Applied in one step after the last batch, so a scan in between never sees half an
        // update, and a failed read changes nothing.
        memory.update(changed, removedPaths)
        return outdated
      })
    },

    scan: inStore(async ({ findings, exceptions, snapshots }, scan, { signal, report }) => {
      const { documents } = memory
      // The caller and this process must mean the same documents. If they don't, the copy is
      // dropped and null returned, and the documents have to be sent again before a scan can
      // match.
      if (sourceSnapshotHash(documents) !== scan.sourceSnapshotHash) {
        memory = new MemoryCopy()
        return null
      }
      const known = await exceptions.read()
      const found = evaluateMemoryHealth(memory, scan.facts, new Date())
      // Only now can the process hear that the user has stopped the scan.
      await setImmediate()
      // The evaluation itself never yields, so a stop can't be noticed during it. Thrown here,
      // before the save, it leaves the earlier findings as they were.
      signal.throwIfAborted()
      report(found.length)
      const saved = findings.save(scan, found, { exceptions: known, documents: documents.length })
      // Given as a function, so the JSON is built only when it is asked for, with the findings as
      // they are at that moment.
      snapshots.saveLater(saved.runId, () =>
        JSON.stringify({ report: saved, findings: findings.all() }),
      )
      return saved
    }),

    current: inStore(({ findings }) => findings.current()),
    invalidation: inStore(({ findings }) => findings.invalidation()),
    recordInvalidation: inStore(({ findings }, invalidation) => {
      findings.recordInvalidation(invalidation)
      return null
    }),
    query: inStore(({ findings }, query) => findings.query(query)),
    finding: inStore(({ findings }, { fingerprint }) => findings.finding(fingerprint)),

    listExceptions: inStore(({ exceptions }) => exceptions.list()),
    writeExceptions: inStore(async ({ exceptions }, list) => {
      await exceptions.write(list)
      return null
    }),

    repairableFindings: inStore(({ findings }, { limit, except }) =>
      findings.repairable(limit, except),
    ),
    recordRepair: inStore(({ repairs }, receipt) => {
      repairs.record(receipt)
      return null
    }),
    repair: inStore(({ repairs }, { receiptId }) => repairs.read(receiptId)),
    recentRepairs: inStore(({ repairs }, { limit }) => repairs.recent(limit)),
    repairsTakenBack: inStore(({ repairs }, { undoTokens }) => {
      repairs.takenBack(undoTokens)
      return null
    }),
    leaveToUser: inStore(({ repairs }, { fingerprint, isLeft }) => {
      repairs.leaveToUser(fingerprint, isLeft)
      return null
    }),
    isLeftToUser: inStore(({ repairs }, { fingerprint }) => repairs.isLeftToUser(fingerprint)),

    recordAdjudications: inStore(({ findings, repairs }, judgments) => {
      // Whether a judgment was carried out depends on the receipt of its repair, which another
      // part of the store keeps; the callback brings the two together.
      findings.recordJudgments(judgments, (judgment) =>
        isCarriedOut(judgment, repairs.find(judgment.repairReceiptId ?? '')),
      )
      return null
    }),
    adjudication: inStore(({ findings }, { fingerprint }) => findings.judgment(fingerprint)),
    adjudications: inStore(({ findings }, { fingerprints }) => findings.judgments(fingerprints)),
    findingsToJudge: inStore(({ findings }, { limit, only }) => findings.toJudge(limit, only)),
    openWork: inStore((kept) => kept.openWork()),
    openWorkRevision: inStore((kept, { withJudgments }) => kept.openWorkRevision(withJudgments)),

    recordAssertions: inStore(({ activity }, assertions) => {
      activity.recordAssertions(assertions)
      return null
    }),
    assertions: inStore(({ activity }) => activity.assertions()),
    recordActivity: inStore(({ activity }, event) => {
      activity.record(event)
      return null
    }),
    activity: inStore(({ activity }, { limit }) => activity.list(limit)),
  },
})

/** A handler that needs the store. When its database turns out to be damaged, the next one gets another. */
function inStore<Request, Call, Answer>(
  work: (store: HealthReportStore, request: Request, call: Call) => Answer | Promise<Answer>,
) {
  return async (request: Request, call: Call) => {
    if (!store) throw new ProductError('internal', 'Health report store is not initialized')
    // Requests can overlap, so each remembers the store it began with. If two fail on the same
    // damaged one, the first replaces it, and the second sees that store has changed and leaves
    // the new one alone.
    const used = store
    try {
      // Awaited here so that failures of asynchronous work reach the catch too.
      return await work(used, request, call)
    } catch (failure) {
      if (!isDamage(failure)) throw failure
      if (store === used) {
        used.setAside()
        store = new HealthReportStore(location!)
      }
      const message =
        'The results of earlier memory checks were damaged and have been set aside. Check the memory again.'
      // The request that met the damage is not tried again; it fails with the reason.
      throw new ProductError('internal', message, {}, { cause: failure })
    }
  }
}
