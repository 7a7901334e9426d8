import { ProductError } from '../../../shared/errors/ProductError.ts'
import {
  EvidenceUnavailableError,
  WorkspaceSaveError,
} from '../../../shared/errors/storageErrors.ts'

/** Why a stage could not be saved, in the words of a file that could not be written. */
function stageFailure(failure: unknown) {
  if (failure instanceof ProductError && failure.code === 'conflict') {
    const busy = Object.assign(new Error(failure.message, { cause: failure }), { code: 'EBUSY' })
    return new WorkspaceSaveError(busy)
  }
  const isKnown =
    failure instanceof ProductError ||
    failure instanceof WorkspaceSaveError ||
    failure instanceof EvidenceUnavailableError
  return isKnown ? failure : new WorkspaceSaveError(failure)
}

/** Does a step that saves a stage. */
export async function savingStage<T>(save: () => Promise<T>) {
  try {
    return await save()
  } catch (failure) {
    throw stageFailure(failure)
  }
}
