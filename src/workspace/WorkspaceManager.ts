/*
 * Opens workspaces and changes their manifest, instruction documents and folders. A change
 * resolves the real path, waits for its turn, reads the manifest inside that turn and derives a
 * new one, which is validated before files are touched. Documents and folders are changed first
 * and the manifest is saved after them, so a failure on the way can be answered by putting back
 * what was already written. Text read before a change serves both to derive the new text and to
 * restore the old.
 */
import { mkdir, realpath, rename } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { ProductError } from '../shared/errors/ProductError.ts'
import { memoryKindTraits, normalTag } from '../shared/memory/classifyMemoryDocument.ts'
import { isPathWithin, normalizeFolderPath } from '../shared/memory/folderPaths.ts'
import {
  type MemoryCollection,
  memoryCollectionSchema,
  memoryKindSchema,
} from '../shared/memory/memoryDocument.ts'
import { validateCollections } from '../shared/memory/validateCollections.ts'
import {
  customInstructionsFile,
  identityFile,
  memoryRoot,
  protocolVersion,
  runtimeInstructionsFile,
} from '../shared/memory/workspaceLayout.ts'
import { pathExists } from '../shared/node/storage/pathExists.ts'
import { removeFileSafely } from '../shared/node/storage/removeFileSafely.ts'
import { WorkspacePathGuard } from '../shared/node/storage/WorkspacePathGuard.ts'
import { writeFileAtomically } from '../shared/node/storage/writeFileAtomically.ts'
import { agentDisplayNameSchema } from '../shared/records/scalars.ts'
import { type TimezonePreference, timezonePreferenceSchema } from '../shared/records/timezones.ts'
import {
  type WorkspaceManifest,
  workspaceManifestSchema,
} from '../shared/records/workspaceManifest.ts'
import { identityDocument, writeAssistantNameLine, writeTimezoneLine } from './contextDocuments.ts'
import { createWorkspace } from './createWorkspace.ts'
import { followMovedFolders, type PlacedDocument } from './followMovedFolders.ts'
import { readManifest } from './readManifest.ts'
import { readTextFile } from './readTextFile.ts'
import { writeTextFile } from './repository/writeTextFile.ts'
import { checkLocation, inspectLocation } from './workspaceLocation.ts'
import {
  upsertRuntimeInstructions,
  validateTemplate,
  writeManifest,
  writeProtocol,
} from './workspaceTemplate.ts'

/** Lets the writers of one workspace take turns. Work that has the turn may ask for it again. */
interface WriteTurns {
  run<T>(workspace: string, work: () => Promise<T>): Promise<T>
}

/** Finds, creates and reorganizes workspaces. Every change is made whole or not at all. */
export class WorkspaceManager {
  #writes: WriteTurns

  /**
   * These four are plain functions offered as methods. They do not go through #change and so do
   * not wait for a turn.
   */
  checkLocation = checkLocation
  inspect = inspectLocation
  create = createWorkspace
  readManifest = readManifest

  constructor(writes: WriteTurns) {
    this.#writes = writes
  }

  /** The manifest of a workspace that the user opens, if it is still the one they were shown. */
  async reopen(path: string, workspaceId: string) {
    const location = await checkLocation(path)
    // A missing or empty folder counts as new, which is an error here because the user expects a
    // workspace; the other states bring their own message.
    if (location.state === 'new')
      throw new ProductError(
        'validation-failed',
        'This workspace is no longer at this location. Choose its folder again.',
      )
    if (location.state !== 'existing') throw new ProductError('validation-failed', location.message)
    // Another workspace may lie at the same path by now, so the path alone proves nothing.
    if (location.manifest.workspaceId !== workspaceId)
      throw new ProductError(
        'conflict',
        'The workspace at this location has changed. Check the folder and try again.',
      )
    return location.manifest
  }

  async updateTimezone(workspace: string, preference: TimezonePreference) {
    // Checked before the turn is asked for, so an invalid value neither waits nor touches a file.
    const timezone = timezonePreferenceSchema.parse(preference)
    return this.#change(workspace, async (root) => {
      const manifest = await readManifest(root)
      const documents = await readInstructionFiles(root, manifest, [
        identityFile,
        customInstructionsFile,
      ])
      // A missing document has undefined as its text and keeps it, which saveWithDocuments skips:
      // a new time zone creates no files.
      const changes = documents.map(({ path, text }) => ({
        path,
        before: text,
        after: text && writeTimezoneLine(text, timezone),
      }))
      return saveWithDocuments(root, { ...manifest, timezone }, changes)
    })
  }

  async updateIdentity(workspace: string, name: string) {
    const tavrinName = agentDisplayNameSchema.parse(name)
    return this.#change(workspace, async (root) => {
      const manifest = await readManifest(root)
      // The results come in the order of the names asked for, which this unpacking relies on.
      const [custom, identity] = await readInstructionFiles(root, manifest, [
        customInstructionsFile,
        identityFile,
      ])
      // Unlike a new time zone, a new name also creates missing documents: the custom instructions
      // get a name line, and the identity document is built from the name and the manifest's time
      // zone.
      const changes = [
        { ...custom!, after: writeAssistantNameLine(custom!.text, tavrinName) },
        {
          ...identity!,
          after:
            identity!.text === undefined
              ? identityDocument({ tavrinName, timezone: manifest.timezone })
              : writeAssistantNameLine(identity!.text, tavrinName),
        },
      ].map(({ path, text, after }) => ({ path, before: text, after }))
      return saveWithDocuments(root, { ...manifest, tavrinName }, changes)
    })
  }

  /** Replaces the collections. A new Instructions folder takes the present one's documents along. */
  async updateCollections(workspace: string, requested: MemoryCollection[]) {
    const collections = normalizeCollections(requested)
    return this.#change(workspace, async (root) => {
      const manifest = await readManifest(root)
      // Fails on an invalid result before any folder has moved.
      const updated = renewManifest({
        ...manifest,
        collections,
        folders: foldersOf(collections, manifest),
      })
      // Both are normalized, so another spelling of the same folder is not taken for a move.
      const from = normalizeFolderPath(manifest.folders.instructions)
      const to = normalizeFolderPath(updated.folders.instructions)
      // Stands outside the try because the rename is the last step of moveInstructions: if it
      // throws, the documents are still at their old place.
      const undo = from === to ? undefined : await moveInstructions(root, from, to)
      const paths = collections.flatMap((collection) => collection.paths)
      // A folder made where Instructions was would stand in the way of taking it back.
      const isInTheWay = (path: string) => undo !== undefined && isPathWithin(from, path)
      try {
        // When Instructions goes from Guidance to Rules and the notes take Guidance, that path is
        // left out here and made at the end.
        await makeFolders(
          root,
          paths.filter((path) => !isInTheWay(path)),
        )
        // Both depend on where the Instructions folder is, so they are written only when it has
        // moved.
        if (undo) {
          await writeProtocol(root, to)
          await upsertRuntimeInstructions(root, to)
        }
        // The last step that can still be taken back: if an earlier one fails, the manifest on
        // disk still names the old folders.
        await writeManifest(root, updated)
      } catch (error) {
        // The way back settles instead of rejecting, so the error passed on is the one that
        // stopped the change.
        await undo?.()
        throw error
      }
      // The manifest is saved and the old place need not be kept free any longer. Without a move
      // this list is empty.
      await makeFolders(root, paths.filter(isInTheWay))
      return updated
    })
  }

  /** Follows collection folders that the user moved with another program. */
  async reconcileCollectionFolderMoves(
    workspace: string,
    before: PlacedDocument[],
    after: PlacedDocument[],
  ) {
    return this.#change(workspace, async (root) => {
      const manifest = await readManifest(root)
      // Collected beforehand because the callback below must answer at once, while looking at the
      // disk takes an await.
      const missing = new Set<string>()
      for (const path of manifest.collections.flatMap(({ paths }) => paths))
        if (!(await pathExists(join(root, memoryRoot, path))))
          missing.add(normalizeFolderPath(path))
      const { collections, moved } = followMovedFolders(
        manifest.collections,
        (path) => missing.has(path),
        before,
        after,
      )
      // Nothing is written without a move, so the manifest keeps its time of update.
      if (!moved.length) return { manifest, moved }
      // Asks for the turn again while holding it. With turns that could not be nested, this would
      // wait for itself for ever.
      return { manifest: await this.updateCollections(root, collections), moved }
    })
  }

  /** Writes the protocol and the managed block anew, and checks that the workspace is whole. */
  async repairManagedInstructions(workspace: string) {
    await this.#change(workspace, async (root) => {
      const manifest = await readManifest(root)
      // Goes to the folder that the manifest names, which need not be the default one.
      await writeProtocol(root, manifest.folders.instructions)
      await upsertRuntimeInstructions(root, manifest.folders.instructions)
      // Memory health expects the version that the manifest names: left behind, it would ask for
      // this repair again for ever.
      if (manifest.protocolVersion !== protocolVersion)
        await writeManifest(root, renewManifest({ ...manifest, protocolVersion }))
      // Comes last because it judges the workspace as the writes above have left it.
      await validateTemplate(root)
    })
  }

  async #change<T>(workspace: string, work: (root: string) => Promise<T>) {
    // The turn is taken on the real path, so two callers that reach one workspace through
    // different links still wait for each other. It rejects if the folder does not exist.
    const root = await realpath(workspace)
    return this.#writes.run(root, () => work(root))
  }
}

/**
 * Stamps the time and checks the whole manifest against its schema. The first problem becomes the
 * message, and all of them go along as details.
 */
function renewManifest(manifest: WorkspaceManifest) {
  const updated = workspaceManifestSchema.safeParse({
    ...manifest,
    updatedAt: new Date().toISOString(),
  })
  if (updated.success) return updated.data
  const { issues } = updated.error
  throw new ProductError('validation-failed', issues[0]!.message, { issues })
}

function normalizeCollections(requested: MemoryCollection[]) {
  // Needs at least one collection and at most fifty.
  const collections = memoryCollectionSchema.array().min(1).max(50).parse(requested)
  validateCollections(collections)
  // Equal entries fall together after normalizing: "./Guidance/" and "Guidance" leave one path,
  // "#VIP " and "vip" one tag. A set keeps the order, so the first path stays first, which
  // foldersOf depends on.
  return collections.map((collection) => ({
    ...collection,
    paths: [...new Set(collection.paths.map(normalizeFolderPath))],
    tags: [...new Set(collection.tags.map(normalTag))],
  }))
}

/** The folder of each kind is the first path of the collection that has the kind's name. */
function foldersOf(collections: MemoryCollection[], manifest: WorkspaceManifest) {
  // A kind without a collection of its own name keeps the folder it had.
  const folders = { ...manifest.folders }
  for (const kind of memoryKindSchema.options) {
    const path = collections.find(({ id }) => id === kind)?.paths[0]
    if (path) folders[memoryKindTraits[kind].folderKey] = path
  }
  return folders
}

async function makeFolders(root: string, paths: string[]) {
  // Paths are resolved against the memory folder, and each passes the guard before its folder is
  // made. Folders that exist already are left as they are.
  const guard = new WorkspacePathGuard(join(root, memoryRoot))
  for (const path of paths) await mkdir(await guard.resolve(path), { recursive: true })
}

/** Gives the way back, in case a later step fails. */
async function moveInstructions(root: string, from: string, to: string) {
  // A folder cannot be renamed into itself, as with Instructions to Instructions/Old, and the
  // opposite direction is refused as well.
  if (isPathWithin(from, to) || isPathWithin(to, from))
    throw new ProductError(
      'validation-failed',
      'The Instructions folder cannot be moved inside itself.',
    )
  // Starts at the workspace and not at the memory folder, because the runtime instructions lie
  // outside the latter.
  const guard = new WorkspacePathGuard(root)
  const source = await guard.resolve(`${memoryRoot}/${from}`)
  const destination = await guard.resolve(`${memoryRoot}/${to}`)
  // If the present folder is gone there is nothing to move, and an existing destination is then no
  // obstacle.
  const moves = await pathExists(source)
  if (moves && (await pathExists(destination)))
    throw new ProductError(
      'conflict',
      'The new Instructions path already exists. Choose an empty path so the managed protocol and custom instructions can move together.',
    )
  const runtimeInstructions = await guard.resolve(runtimeInstructionsFile)
  // Read before the rename, so a file that cannot be read stops the change while everything is
  // still in place.
  const textBefore = await readIfPresent(runtimeInstructions)
  if (moves) {
    // A rename does not make parent folders: for "Guides/Own", "Guides" must exist first.
    await mkdir(dirname(destination), { recursive: true })
    await rename(source, destination)
  }
  // Both steps are tried even if one fails. The file is restored without a move too, since the
  // caller rewrites it in either case.
  return () =>
    Promise.allSettled([
      moves && rename(destination, source),
      restore(runtimeInstructions, textBefore),
    ])
}

async function readInstructionFiles(root: string, { folders }: WorkspaceManifest, names: string[]) {
  const guard = new WorkspacePathGuard(join(root, memoryRoot))
  // Keeps the order of the names, and gives undefined as the text of a file that does not exist.
  return Promise.all(
    names.map(async (name) => {
      const path = await guard.resolve(`${folders.instructions}/${name}`)
      return { path, text: await readIfPresent(path) }
    }),
  )
}

interface DocumentChange {
  path: string
  /**
   * Undefined means that the file did not exist, which is not the same as an empty one.
   */
  before: string | undefined
  /**
   * Undefined means that the file is to be left alone.
   */
  after: string | undefined
}

/** Saves a manifest together with the documents that repeat what it says. */
async function saveWithDocuments(
  root: string,
  manifest: WorkspaceManifest,
  changes: DocumentChange[],
) {
  // Validated first, so an invalid manifest fails before a document is written.
  const updated = renewManifest(manifest)
  const written: DocumentChange[] = []
  try {
    for (const change of changes) {
      if (change.after === undefined || change.after === change.before) continue
      await writeFileAtomically(change.path, change.after)
      // Noted only after the write has succeeded, so the way back touches no document that was
      // skipped or never replaced.
      written.push(change)
    }
    // Follows the documents, so that its failure can still be answered by restoring them.
    await writeManifest(root, updated)
  } catch (error) {
    // One that cannot be put back must hide neither the others nor why the change failed.
    await Promise.allSettled(written.map(({ path, before }) => restore(path, before)))
    throw error
  }
  return updated
}

async function readIfPresent(path: string) {
  // Only absence gives undefined; a file that exists but cannot be read still throws.
  return (await pathExists(path)) ? readTextFile(path) : undefined
}

function restore(path: string, text: string | undefined) {
  // A file that was not there before is removed again, while an empty one is written back empty.
  return text === undefined ? removeFileSafely(path) : writeTextFile(path, text)
}
