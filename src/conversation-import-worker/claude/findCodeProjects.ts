/*
 * Lists the session files below a root that holds one folder for each project, and gives each
 * project a repeatable id, a readable name and its latest activity. Temporary folders are sorted
 * out first, then real names are read from the metadata file, and then the folders are read in
 * parallel against one shared count of entries. Sessions are judged by file name and file status
 * alone. An unreadable project folder or session file yields nothing, while too many entries end
 * the whole search with an error.
 */
import { lstat, readdir, readFile, realpath } from 'node:fs/promises'
import { join } from 'node:path'
import { asMap } from '../../shared/asMap.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { inParallel } from '../../shared/inParallel.ts'
import { cutText } from '../../shared/memory/cutText.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import { isPathInside } from '../../shared/node/storage/isPathInside.ts'
import { parseJson } from '../../shared/parseJson.ts'
import { lastPathSegment } from '../lastPathSegment.ts'
import { unknownTime } from '../readImportTime.ts'

const maximumProjects = 5000
const maximumEntries = 100_000
const maximumOpenFolders = 24
const maximumMetadataBytes = 20_000_000
const maximumNameLength = 160

export interface CodeSession {
  externalConversationId: string
  path: string
  size: number
  modifiedAt: string
}

export interface CodeProject {
  containerId: string
  name: string
  recentActivityAt: string
  sessions: CodeSession[]
}

/** The projects below the root that have sessions. What can't be read is passed over. */
export async function findCodeProjects(root: string, metadataPath: string | null) {
  // Later checks compare resolved paths, so the root must be resolved too. A root that does not
  // exist rejects here and is not passed over.
  const realRoot = await realpath(root)
  const entries = await readdir(realRoot, { withFileTypes: true })
  // This counts plain files and temporary folders too, since it stands before the filter.
  if (entries.length > maximumProjects) throw tooMany('project')
  const folderNames = entries
    .filter((entry) => entry.isDirectory() && !isTemporaryProjectFolder(entry.name))
    .map(({ name }) => name)
  const projectNames = await readCodeProjectNames(metadataPath)

  // The parallel calls share this count, so the limit holds for all projects together. Adding to
  // it needs no lock, because no await stands between reading and writing it.
  let entryCount = 0
  const readProject = async (folderName: string): Promise<CodeProject> => {
    // The folder is resolved once more, so one that leads out of the root is treated as empty.
    const folder = await realpath(join(realRoot, folderName)).catch(() => '')
    const files = isPathInside(realRoot, folder) ? await readdir(folder).catch(() => []) : []
    entryCount += files.length
    if (entryCount > maximumEntries) throw tooMany('session')
    const sessions = await Promise.all(
      files.filter(isSessionFile).map((file) => readSessionEntry(folder, folderName, file)),
    )
    const found = sessions.filter((session) => session !== undefined)
    // Times from toISOString sort as text in order of time, so the last one is the newest. A
    // project without sessions gets unknownTime here, but the filter at the end drops it.
    return {
      containerId: `container-${idOf('claude-code', folderName)}`,
      name: projectNames.get(folderName) ?? deriveCodeProjectName(folderName),
      recentActivityAt:
        found
          .map(({ modifiedAt }) => modifiedAt)
          .sort()
          .at(-1) ?? unknownTime,
      sessions: found,
    }
  }
  const projects = await inParallel(folderNames, readProject, maximumOpenFolders)
  return projects.filter(({ sessions }) => sessions.length > 0)
}

function isTemporaryProjectFolder(name: string) {
  // The first two patterns must stand at the start of the name. The Windows one may stand
  // anywhere, because the drive and the user's folder come before it.
  return /^-(private-)?var-folders-|^-tmp-|-AppData-Local-Temp-/i.test(name)
}

function isSessionFile(name: string) {
  // Only names in the form of a UUID of version 1 to 5 count; other .jsonl files in the folder are
  // passed over.
  return /^[\da-f]{8}-[\da-f]{4}-[1-5][\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}\.jsonl$/i.test(name)
}

async function readSessionEntry(
  folder: string,
  folderName: string,
  file: string,
): Promise<CodeSession | undefined> {
  const path = join(folder, file)
  // lstat does not follow links, so a linked file is no session. An empty file is none either.
  const stats = await lstat(path).catch(() => null)
  if (!stats?.isFile() || stats.size === 0) return undefined
  // The id is made from the folder and the session together, so the same file name in two projects
  // gives two conversations.
  const sessionId = file.slice(0, -'.jsonl'.length)
  return {
    externalConversationId: `code-${idOf(folderName, sessionId)}`,
    path,
    size: stats.size,
    modifiedAt: stats.mtime.toISOString(),
  }
}

function idOf(...parts: string[]) {
  // The zero character keeps the borders between parts: without it, "ab" with "c" and "a" with
  // "bc" would give the same id.
  return sha256Hex(parts.join('\0')).slice(0, 40)
}

/** The real names of projects by their folders' names, which only tell them roughly. */
async function readCodeProjectNames(metadataPath: string | null) {
  const names = new Map<string, string>()
  const stats = metadataPath ? await lstat(metadataPath).catch(() => null) : null
  // The size is checked before anything is read into memory. With an empty map, each project's
  // name is guessed from its folder.
  if (!stats?.isFile() || stats.size > maximumMetadataBytes) return names
  const metadata = parseJson(await readFile(metadataPath!, 'utf8').catch(() => ''))
  // The keys of the projects map are paths. "/Users/me/my.app" becomes the folder name
  // "-Users-me-my-app" with the name "my.app"; if two paths become the same folder name, the later
  // one wins.
  for (const path of Object.keys(asMap(asMap(metadata)?.projects) ?? {})) {
    const name = cutText(lastPathSegment(path), maximumNameLength)
    if (name) names.set(path.replace(/[^A-Za-z0-9]/g, '-'), name)
  }
  return names
}

const placesOfProjects = new Set(
  'Code Desktop Documents Projects Repositories Trading T repos src workspace workspaces'.split(
    ' ',
  ),
)

/** Guesses a project's name from its folder's, in which every special character of the path is "-". */
function deriveCodeProjectName(folderName: string) {
  // "-Users-me-Projects-my-app" has its last known place at "Projects", which leaves "my app".
  // Without a known place, or with one at the very end, the last two parts are taken:
  // "-Users-me-src" gives "me src".
  const parts = folderName.split('-').filter(Boolean)
  const place = parts.findLastIndex((part) => placesOfProjects.has(part))
  const isAfterPlace = place >= 0 && place < parts.length - 1
  const name = (isAfterPlace ? parts.slice(place + 1) : parts.slice(-2)).join(' ')
  return name.trim().slice(0, maximumNameLength) || 'Unassigned'
}

function tooMany(entries: 'project' | 'session') {
  return new ProductError(
    'validation-failed',
    `Claude Code contains too many ${entries} entries to inspect safely.`,
  )
}
