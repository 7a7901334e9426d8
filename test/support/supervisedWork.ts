/*
 * Makes records of supervised work for tests. Each function completes the given fields with
 * defaults and has the schema parse the whole, so a record that breaks the schema throws while the
 * test is being set up. The defaults fit together: the episode belongs to `work-1`, and it and the
 * incident share `workspace-1` and the mail.
 */
import type * as z from 'zod'
import { dependencyIncidentSchema } from '../../src/shared/node/supervision/dependencyIncident.ts'
import {
  type RecoveryEpisode,
  recoveryEpisodeSchema,
} from '../../src/shared/node/supervision/recoveryEpisode.ts'
import { type WorkRecord, workRecordSchema } from '../../src/shared/node/supervision/workRecord.ts'
import { memoryEffectSchema } from '../../src/shared/records/memoryChanges.ts'

/** The second generation of a task capture that is running. */
export function makeWork(fields: Partial<WorkRecord> = {}) {
  // An override reaches this record alone: a test that makes `work-2` must also pass `workId:
  // 'work-2'` to `makeEpisode`.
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

/** The recovery of the first generation of `work-1`, which waits for its mail. */
export function makeEpisode(fields: Partial<RecoveryEpisode> = {}) {
  // The id is a fixed text and doesn't follow the other fields: with `generation: 1` it is still
  // `work-1:0` unless the test passes a new one.
  return recoveryEpisodeSchema.parse({
    id: 'work-1:0',
    workspaceId: 'workspace-1',
    workId: 'work-1',
    dependencyKey: 'mail',
    generation: 0,
    revision: 0,
    policyVersion: 1,
    evidenceRevision: '1',
    implementationRevision: '1',
    attempts: 0,
    localAttempts: 0,
    aiPlans: 0,
    strategy: 'resume',
    failures: [],
    verifiedProgress: 0,
    nextEligibleAt: '2030-05-01T08:00:00.000Z',
    state: 'recovering',
    completedAt: null,
    ...fields,
  })
}

/** What is wrong with the mail, and nobody has had to be told of yet. */
export function makeIncident(fields: Partial<z.input<typeof dependencyIncidentSchema>> = {}) {
  // The incident opens an hour before the default work is admitted, and its first probe is due at
  // that same moment.
  return dependencyIncidentSchema.parse({
    id: 'workspace-1:mail',
    workspaceId: 'workspace-1',
    dependencyKey: 'mail',
    revision: 0,
    state: 'recovering',
    openedAt: '2030-05-01T07:00:00.000Z',
    failureTimes: [],
    probeCount: 0,
    nextProbeAt: '2030-05-01T07:00:00.000Z',
    probeLeaseUntil: null,
    authorizationChecked: false,
    escalation: 'none',
    acknowledgedEscalation: null,
    notifiedEscalation: null,
    ...fields,
  })
}

/** A change of a document that a work is about to make. */
export function makeEffect(name: string, fields: object = {}) {
  // `fields` change the mutation, not the effect around it, so operation, phase and both paths
  // stay as they are here. The name keeps effects apart: `a` becomes the mutation's id and gives
  // the undo token `undo-a`.
  return memoryEffectSchema.parse({
    operation: 'write',
    beforePath: 'Tasks/a.md',
    afterPath: 'Tasks/a.md',
    phase: 'prepared',
    mutation: {
      schemaVersion: 1,
      mutationId: name,
      documentId: 'document-1',
      beforeRevision: '0'.repeat(64),
      afterRevision: '1'.repeat(64),
      affectedPaths: ['Tasks/a.md'],
      undoToken: `undo-${name}`,
      occurredAt: '2030-05-01T08:00:00.000Z',
      ...fields,
    },
  })
}
