/*
 * Builds new tasks, proposed tasks and their sources. A candidate's draft is a new task with a
 * time and one source added, and the same words serve as its text, its quote and the input of its
 * fingerprint.
 */
import { randomUUID } from 'node:crypto'
import { sha256Hex } from '../../src/shared/node/sha256Hex.ts'
import type {
  NewObligation,
  ObligationCandidate,
  ObligationSource,
} from '../../src/shared/records/tasks.ts'

export function makeNewTask(fields: Partial<NewObligation> = {}): NewObligation {
  return {
    text: 'Book the train',
    scope: 'personal',
    direction: 'self_assigned',
    counterparty: null,
    project: null,
    due: null,
    scheduledFor: null,
    ...fields,
  }
}

/** A proposed task from a mail. Its source is the same whenever `said` is. */
export function makeCandidate(
  said: string,
  { source = {}, ...fields }: Partial<NewObligation> & { source?: Partial<ObligationSource> } = {},
): ObligationCandidate {
  const committedAt = '2030-04-30T09:00:00.000Z'
  // `source` is taken out of the overrides and shapes the one source that is made here. The
  // remaining fields are spread last into the draft, so a given `sources` list replaces that
  // source altogether.
  return {
    schemaVersion: 1,
    candidateId: randomUUID(),
    draft: {
      ...makeNewTask({ text: said }),
      committedAt,
      sources: [makeSource(said, source)],
      ...fields,
    },
    confidence: 'high',
    reviewReasons: [],
    createdAt: committedAt,
  }
}

export function makeSource(said: string, fields: Partial<ObligationSource> = {}): ObligationSource {
  // The fingerprint is made from `said`, so another `quote` in `fields` does not change it.
  return {
    sourceId: randomUUID(),
    kind: 'email',
    occurredAt: '2030-04-30T09:00:00.000Z',
    quote: said,
    label: 'Re: Spring',
    fingerprint: sha256Hex(said),
    connectorId: 'gmail',
    providerId: null,
    providerItemId: 'thread-1',
    documentId: null,
    documentRevision: null,
    ...fields,
  }
}
