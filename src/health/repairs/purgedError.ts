import { ProductError } from '../../shared/errors/ProductError.ts'

/** A change can't be taken back by half: the other documents would link to nothing. */
export function purgedError(paths: string[]) {
  const names = paths.slice(0, 10).join(', ')
  const message = `This can no longer be undone, because the trash was emptied: ${names}.`
  return new ProductError('unsupported', message, { paths })
}
