/*
 * Binds an open database to the store operations for checkpoint proofs and capture batches. Each
 * operation hands its arguments on unchanged, so the checks, the transactions and the errors are
 * those of the functions behind it.
 */
import type { RoutineStoreOperations } from '../../shared/node/routineStore/RoutineStoreOperations.ts'
import type { RoutineDatabase } from '../database/RoutineDatabase.ts'
import { checkpointCaptureBatch } from './captureBatch.ts'
import { readReceiptProof, saveReceiptProof } from './receiptProof.ts'

type Operations = Pick<
  RoutineStoreOperations,
  'saveReceiptProof' | 'readReceiptProof' | 'checkpointCaptureBatch'
>

/** What the dispatches of a step have finished, each proof naming the one before it. */
export function receiptOperations(database: RoutineDatabase): Operations {
  return {
    saveReceiptProof: (proof, workRevision) => saveReceiptProof(database, proof, workRevision),
    readReceiptProof: (id) => readReceiptProof(database, id),
    checkpointCaptureBatch: (request) => checkpointCaptureBatch(database, request),
  }
}
