import { ProductError } from '../../shared/errors/ProductError.ts'

/** A saved record of which nothing can be proven. */
export function recordIntegrityError(cause?: unknown) {
  return new ProductError(
    'uncertain-outcome',
    'Saved routine records need integrity recovery.',
    {},
    { cause },
  )
}

/** A value is damaged without which no routine can run. */
export function configurationIntegrityError(cause?: unknown) {
  return new ProductError(
    'uncertain-outcome',
    'Routine configuration needs integrity recovery.',
    { routineStorageScope: 'configuration' },
    { cause },
  )
}

/** Whether a read failed for the record's own sake, so that a list can go on without it. */
export function isUnreadable(failure: unknown) {
  return (
    failure instanceof ProductError &&
    (failure.code === 'uncertain-outcome' || failure.code === 'conflict')
  )
}
