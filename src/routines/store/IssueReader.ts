import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import type { IssueSettlement } from '../../shared/node/routineStore/issueSettlement.ts'
import type { RoutineStore } from '../../shared/node/routineStore/RoutineStoreOperations.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { RoutineIssue } from '../../shared/records/routineOverview.ts'
import type { IssueDismissal } from '../../shared/records/routineStorage.ts'
import type { RoutineId } from '../../shared/records/routines.ts'
import { validateIssueDismissal } from '../../shared/routines/issueAttention.ts'
import { expireBriefingTargets } from '../../shared/routines/narrowIssueTargets.ts'

/** What only the main process knows of the notices that the store finds in its runs. */
export interface IssueEvidence {
  recoveryEvidence?: {
    /** What has been done since, by whomever. */
    completedTargets(
      issues: RoutineIssue[],
      occurrences: RoutineOccurrence[],
    ): Promise<IssueSettlement[]>
    currentIssues?(issues: RoutineIssue[]): Promise<RoutineIssue[]>
  }
  /** The user's date. */
  today?(): string
}

/** Supervised recovery, which tells how it stands with each notice and adds its own. */
export interface RecoveryProjection {
  project(issues: RoutineIssue[], workspaceId: string): Promise<RoutineIssue[]>
  recoveryEvidence(issues: RoutineIssue[], workspaceId: string): Promise<RoutineIssue[]>
  acknowledge(incidentIds: string[]): Promise<unknown>
}

/** The notices of a workspace as they stand now. */
export class IssueReader {
  /** Made later than the store, which it uses. */
  recovery: RecoveryProjection | undefined
  #store: RoutineStore
  #evidence: IssueEvidence

  constructor(store: RoutineStore, evidence: IssueEvidence) {
    this.#store = store
    this.#evidence = evidence
  }

  /** For the user. */
  async list(workspaceId: string) {
    const issues = this.#expire(await this.#store.issues(workspaceId))
    return this.recovery ? this.recovery.project(issues, workspaceId) : issues
  }

  /** For whoever plans recoveries: without what has been done meanwhile. */
  async listForRecovery(workspaceId: string, routineIds?: RoutineId[]) {
    const isAsked = ({ routineId }: RoutineIssue) => routineIds?.includes(routineId) ?? true
    const stored = (await this.#store.issues(workspaceId)).filter(isAsked)
    const settled = stored.length ? await this.#settle(workspaceId, stored) : stored
    const issues = this.#expire(settled.filter(isAsked))
    if (!this.recovery) return issues
    return (await this.recovery.recoveryEvidence(issues, workspaceId)).filter(isAsked)
  }

  /** What recovery has given up to the user is acknowledged there; the rest the store remembers. */
  async dismiss(workspaceId: string, dismissal: IssueDismissal) {
    const issues = await this.list(workspaceId)
    const issue = issues.find(({ id }) => id === dismissal.issueId)
    const supervision = issue?.problem?.supervision
    const isSupervised = supervision || issue?.stepId === 'completion-reconciliation'
    if (this.recovery && isSupervised) validateIssueDismissal(issues, workspaceId, dismissal)
    else await this.#store.dismissIssue(workspaceId, dismissal)
    await this.recovery?.acknowledge(supervision?.incidentIds ?? [])
  }

  #expire(issues: RoutineIssue[]) {
    return expireBriefingTargets(issues, this.#evidence.today?.())
  }

  async #settle(workspaceId: string, stored: RoutineIssue[]) {
    const { recoveryEvidence } = this.#evidence
    if (!recoveryEvidence) return stored
    try {
      const occurrences = await this.#occurrencesOf(workspaceId, stored)
      const settlements = await recoveryEvidence.completedTargets(stored, occurrences)
      let issues = stored
      if (settlements.length) {
        await this.#store.settleTargets(settlements)
        issues = await this.#store.issues(workspaceId)
      }
      return (await recoveryEvidence.currentIssues?.(issues)) ?? issues
    } catch (failure) {
      diagnostics.capture('routine.recovery-evidence', failure, { stage: 'read' })
      return stored
    }
  }

  /** The runs that the notices come from; for mail also the latest, which may tell more. */
  async #occurrencesOf(workspaceId: string, issues: RoutineIssue[]) {
    const ids = new Set(issues.map(({ occurrenceId }) => occurrenceId))
    const read = await Promise.all([...ids].map((id) => this.#store.occurrence(id)))
    const occurrences = read.filter((occurrence) => occurrence !== null)
    if (!issues.some(({ routineId }) => routineId === 'email-triage')) return occurrences
    const latest = await this.#store.latestResults()
    const isFurther = (occurrence: RoutineOccurrence) =>
      occurrence.workspaceId === workspaceId &&
      occurrence.routineIds.includes('email-triage') &&
      !occurrences.some(({ occurrenceId }) => occurrenceId === occurrence.occurrenceId)
    return [...occurrences, ...latest.filter(isFurther)]
  }
}
