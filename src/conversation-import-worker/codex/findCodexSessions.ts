/*
 * Finds the sessions stored under a root folder by walking two folder trees for rollout files and
 * reading only the first line of each. The title index is read first, since a title is looked up
 * while a session's header is turned into a candidate. Sessions are then keyed by the hash of
 * their id, so two files with the same id become one entry. Trouble with a single file or folder
 * adds to a count and doesn't end the search.
 */
import { lstat, open, readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { asMap } from '../../shared/asMap.ts'
import type { SourceCandidate } from '../../shared/conversations/importProtocol.ts'
import { systemErrorCode } from '../../shared/errors/storageErrors.ts'
import { inParallel } from '../../shared/inParallel.ts'
import { cutText } from '../../shared/memory/cutText.ts'
import { readLines } from '../../shared/node/readLines.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import { parseJson } from '../../shared/parseJson.ts'
import { lastPathSegment } from '../lastPathSegment.ts'
import { placeOfFile } from '../placeOfFile.ts'
import { readImportTime } from '../readImportTime.ts'
import { readJsonLines } from '../readJsonLines.ts'

/**
 * The two top folders are depth 0, so files up to four folders below them are found; a folder at
 * depth 5 is skipped.
 */
const maximumDepth = 4
const maximumFolders = 40_000
const maximumFiles = 20_000
const maximumOpenFiles = 24
/**
 * Bounds both what is read and the length of a line. A header that doesn't fit won't parse, and
 * its file counts as skipped.
 */
const maximumHeaderBytes = 256 * 1024
const maximumIndexBytes = 20 * 1024 * 1024
const maximumIndexLineBytes = 64 * 1024

export interface CodexSession {
  path: string
  candidate: SourceCandidate
  /** The session goes on from a history that is kept elsewhere. */
  hasLinkedHistory: boolean
}

interface RolloutFile {
  path: string
  isArchived: boolean
}

/** Every session of the user's by its id, and how many files and folders could not be used. */
export async function findCodexSessions(root: string) {
  const titles = await readTitles(root)
  const { files, skippedCount } = await listRollouts(root)
  // A failure becomes null here, so one bad file can't reject the whole search. Undefined, for a
  // file that belongs to another session, must stay distinct from null, because only null is
  // counted as skipped below.
  const found = await inParallel(
    files,
    (file) => readCodexSession(root, file, titles).catch(() => null),
    maximumOpenFiles,
  )
  const sessions = new Map<string, CodexSession>()
  for (const session of found) {
    if (!session) continue
    const id = session.candidate.externalConversationId
    const known = sessions.get(id)
    if (!known || isNewer(session.candidate, known.candidate)) sessions.set(id, session)
  }
  return {
    sessions,
    skippedCount: skippedCount + found.filter((session) => session === null).length,
  }
}

/** A session that was just archived lies in both places, with the same time. */
function isNewer(a: SourceCandidate, b: SourceCandidate) {
  // Both times come from toISOString, so comparing them as text compares them as instants. On a
  // tie the archived copy wins, whichever of the two was read first.
  return (
    a.lastActivityAt > b.lastActivityAt || (a.lastActivityAt === b.lastActivityAt && a.archived)
  )
}

/**
 * Titles are keyed by the raw id, not by the hash that the sessions are keyed by. A missing,
 * linked or outside index gives an empty map.
 */
async function readTitles(root: string) {
  const titles = new Map<string, string>()
  const path = join(root, 'session_index.jsonl')
  if ((await placeOfFile(root, path)) !== 'inside') return titles
  try {
    // An index over the size limit throws before its first record and so yields no titles; a later
    // failure keeps those already gathered.
    for await (const record of readJsonLines(path, maximumIndexBytes, maximumIndexLineBytes)) {
      const { id, thread_name: name } = record ?? {}
      if (typeof id === 'string' && typeof name === 'string' && name.trim()) {
        // A later line for the same id replaces the earlier one, so the last name in the file
        // counts.
        titles.set(id, cutText(name.trim(), 120))
      }
    }
  } catch {
    // Without titles the sessions are still there.
  }
  return titles
}

/**
 * Both trees share the counters, so the limits hold for them together.
 */
async function listRollouts(root: string) {
  const files: RolloutFile[] = []
  let folderCount = 0
  let skippedCount = 0
  const visit = async (folder: string, depth: number, isArchived: boolean) => {
    // The depth is tested first, so a folder that is too deep doesn't use up the folder limit.
    if (depth > maximumDepth || ++folderCount > maximumFolders) {
      skippedCount++
      return
    }
    // A folder that vanished since its parent was listed is no loss and isn't counted; other
    // failures are.
    const entries = await readdir(folder, { withFileTypes: true }).catch((failure) => {
      if (systemErrorCode(failure) !== 'ENOENT') skippedCount++
      return []
    })
    for (const entry of entries) {
      // Once the list is full, each folder still being walked stops at its next entry. The count
      // then grows by one per folder left early, not by one per file left out.
      if (files.length === maximumFiles) {
        skippedCount++
        return
      }
      const path = join(folder, entry.name)
      // These entries describe a link itself, not its target, so links are neither followed nor
      // taken as files.
      if (entry.isDirectory()) await visit(path, depth + 1, isArchived)
      else if (entry.name.endsWith('.jsonl.zst')) skippedCount++
      else if (entry.isFile() && /^rollout-.*\.jsonl$/.test(entry.name)) {
        files.push({ path, isArchived })
      }
    }
  }
  for (const [name, isArchived] of [
    ['sessions', false],
    ['archived_sessions', true],
  ] as const) {
    const folder = join(root, name)
    // Checked beforehand because readdir would follow a link. A missing top folder is passed over
    // without being counted.
    if (await isRealFolder(folder)) await visit(folder, 0, isArchived)
  }
  return { files, skippedCount }
}

/** Fails for a file that is no session; answers nothing for one that belongs to another session. */
async function readCodexSession(
  root: string,
  { path, isArchived }: RolloutFile,
  titles: Map<string, string>,
): Promise<CodexSession | undefined> {
  const { firstLine, modifiedAt } = await readStart(path)
  const { type, payload } = asMap(parseJson(firstLine)) ?? {}
  const { id, cwd, source, ...session } = asMap(payload) ?? {}
  const isSession = type === 'session_meta' && typeof id === 'string' && id.trim() !== ''
  // The place is checked even though the walk found the file, as it may have been moved or
  // replaced by a link since then.
  if (!isSession || (await placeOfFile(root, path)) !== 'inside') {
    throw new Error(`${path} is no session.`)
  }
  if (session.parent_thread_id || source === 'subagent' || asMap(source)?.subagent) return undefined

  const folder = typeof cwd === 'string' ? cwd : ''
  // A number is taken as seconds: 1700000000 becomes 2023-11-14T22:13:20.000Z. Without a usable
  // time the file's last change stands in.
  const createdAt = readImportTime(session.timestamp, 1000) ?? modifiedAt
  return {
    path,
    hasLinkedHistory: Boolean(session.history_base),
    candidate: {
      sourceId: 'codex',
      containerId: sha256Hex(folder),
      externalConversationId: sha256Hex(id),
      title: titles.get(id) ?? `Codex conversation · ${createdAt.slice(0, 10)}`,
      sourceWorkspaceLabel: cutText(lastPathSegment(folder), 160) || 'Chats without a project',
      createdAt,
      lastActivityAt: modifiedAt,
      archived: isArchived,
    },
  }
}

async function readStart(path: string) {
  const file = await open(path)
  try {
    const { size, mtime } = await file.stat()
    // The limit keeps a huge session file from being read further than its header needs. An empty
    // file has no first line and ends up as empty text.
    const lines = readLines(file, Math.min(size, maximumHeaderBytes), maximumHeaderBytes)
    const { value: firstLine } = await lines.next()
    return { firstLine: String(firstLine ?? ''), modifiedAt: mtime.toISOString() }
  } finally {
    await file.close()
  }
}

/** Whether the path is a folder itself, and no link to one. */
export async function isRealFolder(path: string) {
  // lstat looks at the link itself where stat would look at its target; a path that can't be
  // examined answers false.
  const stats = await lstat(path).catch(() => null)
  return Boolean(stats?.isDirectory())
}
