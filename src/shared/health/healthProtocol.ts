import * as z from 'zod'
import { nothing, request } from '../contract/channel.ts'
import {
  frontmatterDiagnosticSchema,
  indexedDocumentSchema,
  memoryDocumentSchema,
} from '../memory/memoryDocument.ts'
import { healthAdjudicationSchema } from '../records/healthAdjudication.ts'
import {
  assertionFindingSchema,
  healthActivityEventSchema,
  healthExceptionSchema,
  healthFindingSchema,
  healthInvalidationSchema,
  healthQueryPageSchema,
  healthQuerySchema,
  healthReportSchema,
  repairReceiptSchema,
} from '../records/memoryHealth.ts'
import { countSchema, hexDigestSchema, recordIdSchema } from '../records/scalars.ts'

/** The version of the rules as a whole. Reports under different ones do not compare. */
export const healthRuleSetVersion = '1.6.1'

/** What the rules must know besides the documents. */
const workspaceFactsSchema = z.object({
  /** Within the memory. */
  journalFolder: z.string().min(1),
  /** Where the user lives. */
  timezone: z.string().min(1),
  /** Problems of the front matter, by path; only the few documents that have any. */
  diagnostics: z.array(z.tuple([z.string(), z.array(frontmatterDiagnosticSchema)])),
  /** Paths that some computers take for one. Only the first of each list is a document. */
  nameClashes: z.array(z.array(z.string()).min(2)),
  /** Files of changes that a crash interrupted and no opening could take back. */
  unresolvedTransactions: z.array(z.string()),
  indexHealthy: z.boolean(),
  protocolHealthy: z.boolean(),
  /** The text of Now.md without front matter, as it should be and as it is. */
  expectedNow: z.string().nullable(),
  currentNow: z.string().nullable(),
})
export type WorkspaceFacts = z.infer<typeof workspaceFactsSchema>

const healthScanSchema = healthReportSchema
  .pick({
    runId: true,
    workspaceId: true,
    trigger: true,
    scanMode: true,
    sourceSnapshotHash: true,
    startedAt: true,
    changedPaths: true,
  })
  .extend({
    facts: workspaceFactsSchema,
    /** The change that this scan covers, as it was recorded before the documents were taken. */
    invalidation: healthInvalidationSchema.nullable(),
  })
export type HealthScan = z.infer<typeof healthScanSchema>

const limit = (most: number) => z.object({ limit: z.int().min(1).max(most) })
const finding = z.object({ fingerprint: hexDigestSchema })

/** What the main process asks of the process that checks the memory of one workspace. */
export const healthProtocol = {
  initialize: request(
    z.object({
      workspaceRoot: z.string().min(1),
      deviceKey: z.string().min(1),
      snapshotFolder: z.string().min(1),
    }),
    z.null(),
  ),

  /**
   * The process keeps the documents, so that a scan sends only those that changed. It reads the texts of
   * the indexed ones itself, and answers the paths of those whose files have another text by now.
   */
  updateDocuments: request(
    z.object({
      indexed: z.array(indexedDocumentSchema),
      whole: z.array(memoryDocumentSchema),
      removedPaths: z.array(z.string()),
    }),
    z.array(z.string()),
  ),
  /**
   * Applies the rules and saves what they find. Null when the process does not hold the documents
   * that the scan is meant for: it then forgets those that it has. Tells the number of findings when it
   * begins to save them.
   */
  scan: { ...request(healthScanSchema, healthReportSchema.nullable()), progress: countSchema },

  current: request(nothing, healthReportSchema.nullable()),
  invalidation: request(nothing, healthInvalidationSchema.nullable()),
  recordInvalidation: request(healthInvalidationSchema, z.null()),

  query: request(healthQuerySchema, healthQueryPageSchema),
  finding: request(finding, healthFindingSchema),

  listExceptions: request(nothing, z.array(healthExceptionSchema)),
  writeExceptions: request(z.array(healthExceptionSchema), z.null()),

  /**
   * The open findings that may be repaired without asking, the most important first: those with a
   * fixed repair that was not tried on the same state of the documents, and not left to the user.
   */
  repairableFindings: request(
    limit(100).extend({ except: z.array(hexDigestSchema) }),
    z.array(healthFindingSchema),
  ),
  recordRepair: request(repairReceiptSchema, z.null()),
  repair: request(z.object({ receiptId: recordIdSchema }), repairReceiptSchema),
  /** How each repair stands now; first those that can be undone, the newest before the others. */
  recentRepairs: request(limit(100), z.array(repairReceiptSchema)),
  /** Changes of repairs that are gone, though the user has not undone them. */
  repairsTakenBack: request(z.object({ undoTokens: z.array(recordIdSchema) }), z.null()),
  /** What the user undid is theirs, until they ask for the repair again. */
  leaveToUser: request(finding.extend({ isLeft: z.boolean() }), z.null()),
  isLeftToUser: request(finding, z.boolean()),

  recordAdjudications: request(z.array(healthAdjudicationSchema), z.null()),
  adjudication: request(finding, healthAdjudicationSchema.nullable()),
  adjudications: request(
    z.object({ fingerprints: z.array(hexDigestSchema).max(100) }),
    z.array(healthAdjudicationSchema),
  ),
  /**
   * The open findings that the AI has not judged as they are now, the most important first; of those
   * in `only`, when it is given.
   */
  findingsToJudge: request(
    limit(100).extend({ only: z.array(hexDigestSchema).optional() }),
    z.array(healthFindingSchema),
  ),
  /** How many open findings wait for the AI, for the user, or for a repair that has failed. */
  openWork: request(
    nothing,
    z.object({ toJudge: countSchema, needsUser: countSchema, failedRepairs: countSchema }),
  ),
  /** Stays the same while the same work is left that needs no user; null when there is none. */
  openWorkRevision: request(z.object({ withJudgments: z.boolean() }), hexDigestSchema.nullable()),

  recordAssertions: request(z.array(assertionFindingSchema), z.null()),
  assertions: request(nothing, z.array(assertionFindingSchema)),
  recordActivity: request(healthActivityEventSchema, z.null()),
  activity: request(limit(500), z.array(healthActivityEventSchema)),
}
