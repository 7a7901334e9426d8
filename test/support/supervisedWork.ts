import { type WorkRecord, workRecordSchema } from '../../src/shared/node/supervision/workRecord.ts'

/** The second generation of a task capture that is running. */
export function makeWork(fields: Partial<WorkRecord> = {}) {
  return workRecordSchema.parse({
    id: 'work-1',
    workspaceId: 'workspace-1',
    routineId: 'task-capture',
    providerId: 'anthropic',
    accountKey: null,
    sourceScope: '',
    generation: 2,
    revision: 0,
    stage: 'commit',
    checkpoint: {},
    expectedRevisions: {},
    effect: 'reversible-local',
    state: 'active',
    admittedAt: '2030-05-01T08:00:00.000Z',
    nextEligibleAt: '2030-05-01T08:00:00.000Z',
    deadlineAt: null,
    ...fields,
  })
}
