import { ProductError, SupportingMemoryChangedError } from '../../shared/errors/ProductError.ts'
import type { ReadExpectation } from '../../shared/records/memoryChanges.ts'
import { type OpenMemory, readDocument } from './OpenMemory.ts'

/** Refuses a change that relies on other memories when one of them is no longer as it was read. */
export async function assertReadExpectations(
  memory: OpenMemory,
  expectations: ReadExpectation[] = [],
) {
  for (const { documentId, revision, path } of expectations) {
    const document = await readDocument(memory, documentId).catch((failure) => {
      const isGone =
        failure instanceof ProductError && ['not-found', 'conflict'].includes(failure.code)
      throw isGone ? new SupportingMemoryChangedError() : failure
    })
    if (document.revision !== revision || (path !== undefined && document.path !== path))
      throw new SupportingMemoryChangedError()
  }
}
