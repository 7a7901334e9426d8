import * as z from 'zod'
import { hexDigestSchema } from './scalars.ts'

/** A file that a conversation created, changed or showed. */
export const fileDeliverableReferenceSchema = z.object({
  artifactKind: z.literal('file'),
  /** The digest of the file's location. */
  artifactId: hexDigestSchema,
  /** The digest of the file's bytes at the time of the reference. */
  revision: hexDigestSchema,
  displayName: z.string().min(1),
  /** Relative to the workspace, with "/"; for a file outside it, only the file's name. */
  relativePath: z.string().min(1),
  mediaType: z.string().min(1),
  operation: z.enum(['created', 'updated', 'shown']),
})
export type FileDeliverableReference = z.infer<typeof fileDeliverableReferenceSchema>

/** By file name ending, the kinds of file that a conversation may show. */
export const DeliverableMediaTypes = {
  md: 'text/markdown',
  markdown: 'text/markdown',
  txt: 'text/plain',
  csv: 'text/csv',
  pdf: 'application/pdf',
  docx: 'application/vnd.openxmlformats-officedocument.wordprocessingml.document',
  xlsx: 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet',
  pptx: 'application/vnd.openxmlformats-officedocument.presentationml.presentation',
  rtf: 'application/rtf',
  ics: 'text/calendar',
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  webp: 'image/webp',
} as const

const mediaTypes = new Map<string, string>(Object.entries(DeliverableMediaTypes))
const workingFolderPattern = /^(?:\..*|node_modules|tmp|temp|cache|build|dist|coverage)$/is
const projectFilePattern = /^(?:readme|agents|claude|changelog|license)(?:\.|$)/i

/** The media type when the file counts as a result for the user, not as a by-product of work. */
export function deliverableMediaType(path: string) {
  const segments = path.replaceAll('\\', '/').split('/')
  const name = segments.at(-1) ?? ''
  if (segments.some((segment) => workingFolderPattern.test(segment))) return undefined
  if (projectFilePattern.test(name)) return undefined
  return mediaTypes.get(name.slice(name.lastIndexOf('.') + 1).toLowerCase())
}

const artifactListSchema = z.object({ artifacts: z.array(fileDeliverableReferenceSchema).max(50) })

/** The files that a product tool's result names: all of them or, when one is invalid, none. */
export function parseArtifactList(toolResult: unknown) {
  const { success, data } = artifactListSchema.safeParse(toolResult)
  return success ? data.artifacts : []
}
