import { recordDigest } from '../../shared/node/supervision/recordDigest.ts'
import {
  isStageValue,
  type StageSnapshotKey,
  type StoredStageSnapshot,
  storedStageSnapshotSchema,
} from '../../shared/node/supervision/stageSnapshots.ts'
import { savedScope } from '../../shared/node/supervision/workIdentity.ts'
import type { WorkRecord } from '../../shared/node/supervision/workRecord.ts'

export type StagePurpose = NonNullable<StageSnapshotKey['purpose']>

/** What is read and what is thought about it can have one key, and must never meet. */
export function stageStorageKey(key: string, purpose: StagePurpose) {
  return purpose === 'analysis' ? key : recordDigest([purpose, key])
}

export function stageRow(
  work: WorkRecord,
  key: string,
  value: string,
  purpose: StagePurpose,
): StoredStageSnapshot {
  const row = {
    workspace: work.workspaceId,
    work_id: work.id,
    key,
    scope: stageScope(work, purpose),
    value,
  }
  return { ...row, digest: digestOf(row) }
}

/** A saved row, when it is intact and of this work as it is now; its purpose may be left open. */
export function acceptStageRow(row: unknown, work: WorkRecord, purpose?: StagePurpose) {
  const { data } = storedStageSnapshotSchema.safeParse(row)
  const purposes: StagePurpose[] = purpose ? [purpose] : ['analysis', 'acquisition']
  const isAccepted =
    data !== undefined &&
    data.workspace === work.workspaceId &&
    data.work_id === work.id &&
    purposes.some((one) => data.scope === stageScope(work, one)) &&
    isStageValue(data.value) &&
    data.digest === digestOf(data)
  return isAccepted ? data : undefined
}

function stageScope(work: WorkRecord, purpose: StagePurpose) {
  return JSON.stringify([...savedScope(work), purpose])
}

function digestOf({ workspace, work_id, key, scope, value }: Omit<StoredStageSnapshot, 'digest'>) {
  return recordDigest([workspace, work_id, key, scope, value])
}
