/*
 * Collects what can be known of a workspace beyond its documents: leftover transaction records,
 * whether an index file and the protocol match the memory, and the text Now.md should have beside
 * the text it has. A missing or unreadable file does not end the gathering: the readers turn it
 * into an empty list, an empty text or undefined, which then counts as nothing old or as not
 * healthy. The checks run one after the other, so the facts do not all stem from one moment.
 */
import { readdir, readFile, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { asMap } from '../../shared/asMap.ts'
import type { WorkspaceFacts } from '../../shared/health/healthProtocol.ts'
import { readFrontmatter } from '../../shared/memory/frontmatter.ts'
import type { IndexedDocument } from '../../shared/memory/memoryDocument.ts'
import { renderNowDocument } from '../../shared/memory/renderNowDocument.ts'
import {
  memoryRoot,
  nowFile,
  productFolder,
  protocolFile,
  runtimeInstructionsFile,
} from '../../shared/memory/workspaceLayout.ts'
import { parseJson } from '../../shared/parseJson.ts'
import type { WorkspaceManifest } from '../../shared/records/workspaceManifest.ts'
import { hasManagedBlock } from '../../workspace/managedBlock.ts'
import type { MemoryRepository } from '../../workspace/repository/MemoryRepository.ts'

/** A change that is just being saved leaves a file for a moment, too. */
const longestSaveMs = 60_000

/** What the rules must know of the workspace besides its documents. */
export async function gatherWorkspaceFacts(
  workspace: string,
  memory: MemoryRepository,
  documents: IndexedDocument[],
): Promise<WorkspaceFacts> {
  const { manifest } = memory
  const unresolvedTransactions = await listOldTransactions(
    join(workspace, productFolder, 'transactions'),
  )
  const indexes = join(workspace, productFolder, 'indexes')
  // Somebody may save a memory between the two looks of one comparison.
  const indexHealthy =
    (await isIndexCurrent(indexes, memory)) || (await isIndexCurrent(indexes, memory))
  // An unreadable Now.md and an empty one both end as null in currentNow, so the rules see no
  // difference between them.
  const now = await memory.readByPath(nowFile).catch(() => undefined)
  const protocolHealthy = await isProtocolCurrent(workspace, manifest)
  return {
    journalFolder: manifest.folders.journal,
    timezone: memory.timezone(),
    diagnostics: memory.frontmatterProblems(),
    nameClashes: memory.problems().nameClashes,
    unresolvedTransactions,
    indexHealthy,
    protocolHealthy,
    expectedNow: expectedNow(documents),
    currentNow: now?.markdown || null,
  }
}

/** The text of Now.md without its front matter. */
export function expectedNow(documents: IndexedDocument[]) {
  const text = renderNowDocument('system', documents, [])
  return text.slice(readFrontmatter(text).bodyOffset)
}

async function listOldTransactions(folder: string) {
  const names = await readdir(folder).catch(() => [])
  const records = names.filter((name) => name.endsWith('.json')).sort()
  // One time serves for all records: a file changed 61 seconds before it is old, one changed
  // exactly 60 seconds before is not.
  const now = Date.now()
  const isOld = async (name: string) => {
    // A record may vanish after it was listed, when its save ends; it then counts as not old.
    const file = await stat(join(folder, name)).catch(() => undefined)
    return file !== undefined && now - file.mtimeMs > longestSaveMs
  }
  // The answers keep the order of the records, so the index in the filter below finds the right
  // one.
  const old = await Promise.all(records.map(isOld))
  return records.filter((_, index) => old[index])
}

/** Whether some index file names every document in its present revision, and no other. */
async function isIndexCurrent(folder: string, memory: MemoryRepository) {
  const names = await readdir(folder).catch(() => [])
  for (const name of names.filter((name) => name.endsWith('.json')).sort()) {
    const text = await readFile(join(folder, name), 'utf8').catch(() => '')
    const revisions = asMap(asMap(parseJson(text))?.sourceHashes)
    // Taken after the file is read, with no await before the comparison, so the memory cannot
    // change in between. The equal counts rule out extra entries: 4 hashes for 3 documents fail
    // even when all 3 revisions match.
    const documents = memory.snapshot()
    const isCurrent =
      revisions &&
      Object.keys(revisions).length === documents.length &&
      documents.every(({ path, revision }) => revisions[path] === revision)
    if (isCurrent) return true
  }
  // Without any index file the answer is false, even for an empty memory.
  return false
}

async function isProtocolCurrent(workspace: string, manifest: WorkspaceManifest) {
  const { protocolVersion, folders } = manifest
  const read = (...path: string[]) => readFile(join(workspace, ...path), 'utf8').catch(() => '')
  const protocol = await read(memoryRoot, folders.instructions, protocolFile)
  const instructions = await read(runtimeInstructionsFile)
  // An unreadable protocol file was read as an empty text, which lacks the version and so fails
  // here.
  return protocol.includes(`protocolVersion: ${protocolVersion}`) && hasManagedBlock(instructions)
}
