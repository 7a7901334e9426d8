import { sha256Hex } from '../../../shared/node/sha256Hex.ts'
import type { MaintenanceDecision } from '../../../shared/records/maintenanceDecisions.ts'
import type { RoutineOccurrence } from '../../../shared/records/routineOccurrence.ts'
import type { RoutineDefinition, RoutineId } from '../../../shared/records/routines.ts'

type Given = 'title' | 'recommendation' | 'proposedOperations' | 'evidenceSubjects'

interface Proposal extends Pick<MaintenanceDecision, Given | 'evidenceRevisions'> {
  findingFingerprint: string | null
  /** The recommendation that it takes the place of. */
  previous?: MaintenanceDecision
}

/** A recommendation that waits for the user. */
export function buildDecision(
  { workspaceId, occurrenceId, maintenanceRefresh }: RoutineOccurrence,
  { id, version }: Pick<RoutineDefinition, 'id' | 'version'>,
  { previous, findingFingerprint, ...proposal }: Proposal,
  now: string,
): MaintenanceDecision {
  const identity = findingFingerprint ?? digest(id, proposal.title, ...proposal.evidenceRevisions)
  return {
    schemaVersion: 1,
    decisionId: crypto.randomUUID(),
    workspaceId,
    occurrenceId,
    // A new look at the same must not count as what the user has before them already.
    findingFingerprint: maintenanceRefresh
      ? digest(identity, 'refresh', previous?.decisionId ?? occurrenceId)
      : identity,
    ruleId: judgmentRuleId(id),
    ruleVersion: version,
    ...proposal,
    disposition: 'pending',
    userRationale: null,
    deferUntil: null,
    reopenedAt: null,
    createdAt: now,
    updatedAt: now,
    supersedesDecisionId: previous?.decisionId ?? null,
    resolutionMutationIds: [],
    undoTokens: [],
    resolutionRepairReceiptId: null,
    ...(previous?.automaticRefresh && { automaticRefresh: previous.automaticRefresh }),
  }
}

/** Under which rule the judgments of a routine are known to the user. */
export function judgmentRuleId(routineId: RoutineId) {
  return `routine.${routineId}.judgment`
}

function digest(...parts: string[]) {
  return sha256Hex(parts.join('\0'))
}
