import { localDateContext } from '../localDateContext.ts'
import { calendarDateSchema } from '../records/scalars.ts'
import type { DescribedDocument } from './memoryDocument.ts'

/**
 * The day of a meeting: as its author has written it in the date field or the file's name, else the
 * day on which the note was made. Unknown for notes of other programs that name none.
 */
export function meetingDay(
  { path, frontmatter, createdAt }: Pick<DescribedDocument, 'path' | 'frontmatter' | 'createdAt'>,
  timezone: string,
) {
  const written = [String(frontmatter.date ?? ''), path.slice(path.lastIndexOf('/') + 1)]
    .map((text) => text.slice(0, 10))
    .find((text) => calendarDateSchema.safeParse(text).success)
  return written ?? (createdAt && localDateContext(new Date(createdAt), timezone).localDate)
}
