/*
 * Finds the metadata files of desktop sessions below a root and turns each into an import
 * candidate, together with the path of its audit log. A walk through the folders first gathers the
 * file names, within limits on depth and entries. The files are then read in parallel and checked
 * against a schema, and one that fails does not stop the others. The result is a map by session
 * id, so two files with the same id leave one entry.
 */
import { readdir, readFile, realpath, stat } from 'node:fs/promises'
import { dirname, join, relative, sep } from 'node:path'
import * as z from 'zod'
import type { SourceCandidate } from '../../shared/conversations/importProtocol.ts'
import { normalizeImportTitle } from '../../shared/conversations/normalizeImportTitle.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { inParallel } from '../../shared/inParallel.ts'
import { cutText } from '../../shared/memory/cutText.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import { isPathInside } from '../../shared/node/storage/isPathInside.ts'
import { trimmedText } from '../../shared/records/trimmedText.ts'
import { lastPathSegment } from '../lastPathSegment.ts'
import { readImportTime, unknownTime } from '../readImportTime.ts'

const maximumEntries = 50_000
/**
 * The root has depth 0. Folders at depth 3 are still read, but those below them are not.
 */
const maximumDepth = 3
const maximumFileBytes = 2_000_000
const maximumOpenFiles = 48

const timeSchema = z.union([z.number(), z.string()])
/**
 * The session id later becomes part of a path. The pattern allows only letters, digits and hyphens
 * after "local_", so an id can't hold a separator or dots that lead to another folder.
 */
const sessionMetadataSchema = z.object({
  sessionId: z
    .string()
    .max(500)
    .regex(/^local_[A-Za-z0-9-]+$/),
  title: trimmedText(1000).optional(),
  createdAt: timeSchema,
  lastActivityAt: timeSchema.optional(),
  isArchived: z.boolean().optional(),
  sessionType: trimmedText(100).nullish(),
  scheduledTaskId: trimmedText(500).nullish(),
  userSelectedFolders: z.array(z.string()).max(100).optional(),
})
type SessionMetadata = z.infer<typeof sessionMetadataSchema>

export interface DesktopSession {
  auditPath: string
  /** Not one that a schedule started. */
  isConversation: boolean
  warnings: string[]
  candidate: SourceCandidate
}

/** The sessions below the root, by their ids. What can't be read or isn't one is passed over. */
export async function findDesktopSessions(root: string) {
  const realRoot = await realpath(root)
  const files = await listSessionFiles(realRoot)
  // Reading, parsing and the schema can all throw. Catching inside the callback keeps one bad file
  // from failing the whole search.
  const sessions = await inParallel(
    files,
    (file) => readDesktopSession(realRoot, file).catch(() => undefined),
    maximumOpenFiles,
  )
  return new Map(
    sessions
      .filter((session) => session !== undefined)
      .map((session) => [session.candidate.externalConversationId, session]),
  )
}

async function listSessionFiles(root: string) {
  const files: string[] = []
  // The loop below also visits folders that are pushed while it runs, so this list serves as the
  // queue of a breadth-first walk.
  const folders = [{ path: root, depth: 0 }]
  let entryCount = 0
  for (const { path, depth } of folders) {
    const entries = await readdir(path, { withFileTypes: true }).catch(() => [])
    // Entries of every kind count, not just session files, because the limit is on the work of the
    // search.
    entryCount += entries.length
    if (entryCount > maximumEntries) {
      throw new ProductError(
        'validation-failed',
        'Claude Desktop contains too many local session entries to inspect safely.',
      )
    }
    for (const entry of entries) {
      const child = join(path, entry.name)
      // Entries describe a link itself and not its target, so linked files are not listed and
      // linked folders are not entered.
      if (entry.isFile() && /^local_[A-Za-z0-9-]+\.json$/.test(entry.name)) files.push(child)
      // The session's own folder holds its files, and can hold many.
      const isSearched = depth < maximumDepth && !entry.name.startsWith('local_')
      if (entry.isDirectory() && isSearched) folders.push({ path: child, depth: depth + 1 })
    }
  }
  return files
}

async function readDesktopSession(root: string, file: string): Promise<DesktopSession | undefined> {
  const [path, { size }] = await Promise.all([realpath(file), stat(file)])
  // Both checks come before the content is read. The resolved path is the one compared and read,
  // so a file that leads out of the root is left out.
  if (size > maximumFileBytes || !isPathInside(root, path)) return undefined
  const metadata = sessionMetadataSchema.parse(JSON.parse(await readFile(path, 'utf8')))
  const folder = dirname(path)
  // Separators become "/" on each system, so the same place below the root gives the same
  // container id. Sessions whose files share a folder share a container.
  const location = relative(root, folder).split(sep).join('/')
  // Blank names are removed first, so they neither become the project's label nor set off the
  // warning about multiple folders.
  const selectedFolders = (metadata.userSelectedFolders ?? []).filter((name) => name.trim())
  const createdAt = readImportTime(metadata.createdAt) ?? unknownTime
  // The audit log lies in a folder named after the session, beside the metadata file:
  // "a/local_1.json" with the id "local_1" leads to "a/local_1/audit.jsonl". A missing time of
  // last activity takes the creation time, while one that is present but unreadable becomes
  // unknownTime.
  return {
    auditPath: join(folder, metadata.sessionId, 'audit.jsonl'),
    isConversation: isConversationalSession(metadata),
    warnings:
      selectedFolders.length > 1
        ? ['Claude reported multiple selected folders; the first reliable project label is shown.']
        : [],
    candidate: {
      sourceId: 'claude-desktop',
      containerId: `container-${sha256Hex(`claude-desktop\0${location}`).slice(0, 40)}`,
      externalConversationId: metadata.sessionId,
      title: normalizeImportTitle(metadata.title ?? 'Untitled conversation'),
      sourceWorkspaceLabel: cutText(lastPathSegment(selectedFolders[0] ?? ''), 160) || 'Unassigned',
      createdAt,
      lastActivityAt:
        metadata.lastActivityAt === undefined
          ? createdAt
          : (readImportTime(metadata.lastActivityAt) ?? unknownTime),
      archived: metadata.isArchived ?? false,
    },
  }
}

function isConversationalSession({ scheduledTaskId, sessionType }: SessionMetadata) {
  // A session without a type counts as a conversation, and case does not matter for the known
  // types. A scheduled task rules it out whatever the type is.
  const isKnownType = !sessionType || ['interactive', 'cowork'].includes(sessionType.toLowerCase())
  return !scheduledTaskId && isKnownType
}
