import { ProductError } from './ProductError.ts'

/** What was looked for; null when it is there no more. */
export async function ifFound<T>(search: Promise<T>) {
  try {
    return await search
  } catch (failure) {
    if (failure instanceof ProductError && failure.code === 'not-found') return null
    throw failure
  }
}
