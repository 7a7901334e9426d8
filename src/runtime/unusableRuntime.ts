import { ProductError } from '../shared/errors/ProductError.ts'
import type { SourceFailure } from '../shared/errors/sourceFailure.ts'

/** Why no run can begin: something is wrong with the program, or with the account that it works for. */
export function unusableRuntime(
  message: string,
  inspection: 'installation' | 'identity',
  failure: Pick<SourceFailure, 'code'> & Partial<SourceFailure>,
) {
  return new ProductError('runtime-unavailable', message, {
    failure: { stage: 'runtime', count: 1, ...failure },
    runtimeInspection: inspection,
  })
}

export function accountChangedError() {
  const message = 'The selected provider account changed.'
  return unusableRuntime(message, 'identity', { code: 'authentication' })
}
