import * as z from 'zod'

/** Text that loses its surrounding white space before its length is judged. */
export const trimmedText = (maximum: number, minimum = 1) =>
  // One call: each chained rule would build another schema, and start-up builds hundreds of these.
  z.string().check(z.trim(), z.minLength(minimum), z.maxLength(maximum))
