import { z } from 'zod'

/** Text that loses its surrounding white space before its length is judged. */
export const trimmedText = (maximum: number, minimum = 1) =>
  z.string().trim().min(minimum).max(maximum)
