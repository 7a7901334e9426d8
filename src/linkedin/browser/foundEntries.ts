import * as z from 'zod'
import { asMap } from '../../shared/asMap.ts'

/**
 * A list as a model has found it. The model is told what each entry should be, but one in another form,
 * such as a post at an unknown kind of address, must not lose the others.
 */
export function foundEntries<Entry extends z.ZodType>(entry: Entry, most: number) {
  const { $schema: _, ...shape } = z.toJSONSchema(entry, { io: 'input' })
  return z
    .array(z.unknown().meta(shape))
    .max(most)
    .transform((found) => {
      const read = found.map((given) => ({ given, ...entry.safeParse(given) }))
      return {
        usable: read.flatMap(({ success, data }) => (success ? [data as z.output<Entry>] : [])),
        /** Where the others are, if they say so. */
        unusable: read.flatMap(({ success, given }) =>
          success ? [] : String(asMap(given)?.url ?? JSON.stringify(given)).slice(0, 1000),
        ),
      }
    })
}
