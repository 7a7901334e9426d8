/*
 * Creates the folders and files of a new workspace, and checks that an existing one is complete.
 * `populateTemplate` makes the folders first, because the later writes need them, then writes the
 * manifest, the policy, the instructions and the starting documents. The exported writers can also
 * be applied on their own to a workspace that already has its folders. `validateTemplate` goes by
 * the folder names in the workspace's own manifest, not by the defaults.
 */
import { randomUUID } from 'node:crypto'
import { mkdir, stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { ProductError } from '../shared/errors/ProductError.ts'
import { defaultCollections } from '../shared/memory/classifyMemoryDocument.ts'
import { renderNowDocument } from '../shared/memory/renderNowDocument.ts'
import {
  customInstructionsFile,
  defaultFolderNames,
  libraryRoot,
  manifestFile,
  memoryRoot,
  nowFile,
  policyFile,
  productFolder,
  protocolFile,
  protocolVersion,
  runtimeInstructionsFile,
  sourceMemoryFolder,
} from '../shared/memory/workspaceLayout.ts'
import { pathExists } from '../shared/node/storage/pathExists.ts'
import { WorkspacePathGuard } from '../shared/node/storage/WorkspacePathGuard.ts'
import { writeJsonAtomically } from '../shared/node/storage/writeFileAtomically.ts'
import type { OnboardingIdentity } from '../shared/records/setupJourney.ts'
import type { WorkspaceManifest } from '../shared/records/workspaceManifest.ts'
import { buildDefaultPolicy } from './buildDefaultPolicy.ts'
import { contextDocuments, customInstructionsDocument } from './contextDocuments.ts'
import { hasManagedBlock, upsertManagedBlock } from './managedBlock.ts'
import { protocolDocument } from './protocolDocument.ts'
import { readManifest } from './readManifest.ts'
import { readTextFile } from './readTextFile.ts'
import { writeTextFile } from './repository/writeTextFile.ts'

/**
 * Lie in the product folder. `checkLocation` takes `indexes` as the sign that a folder with a
 * backup manifest has been opened as a workspace, so that name must stay the same in both places.
 */
const productStateFolders = [
  'history',
  'trash',
  'transactions',
  'runs',
  'actions',
  'indexes',
  'library',
  'imports',
  'sessions',
]

/** Builds everything that a new workspace holds. The root moves to `home` when it is complete. */
export async function populateTemplate(root: string, identity: OnboardingIdentity, home: string) {
  const visibleFolders = [
    ...Object.values(defaultFolderNames).map((name) => join(memoryRoot, name)),
    join(memoryRoot, sourceMemoryFolder),
    libraryRoot,
  ]
  const hiddenFolders = productStateFolders.map((name) => join(productFolder, name))
  // `recursive` also creates the parents, such as the memory root and the product folder, and
  // accepts folders that are already there.
  for (const folder of [...visibleFolders, ...hiddenFolders])
    await mkdir(join(root, folder), { recursive: true })

  await writeManifest(root, newManifest(identity))
  // Built for `home` and not for `root`, since the files will have left `root` by the time the
  // policy is used.
  await writeJsonAtomically(join(root, productFolder, policyFile), buildDefaultPolicy(home))

  const { instructions } = defaultFolderNames
  await writeProtocol(root, instructions)
  await upsertRuntimeInstructions(root, instructions)
  // The custom instructions come last, so they would win over a context document of the same name.
  const documents = {
    ...contextDocuments(identity),
    [customInstructionsFile]: customInstructionsDocument(),
  }
  for (const [name, text] of Object.entries(documents))
    await writeFile(join(root, memoryRoot, instructions, name), text)
  await writeFile(join(root, memoryRoot, nowFile), renderNowDocument(identity.timezone, [], []))
  // Version control and some sync programs drop empty folders.
  for (const folder of visibleFolders) await writeFile(join(root, folder, '.gitkeep'), '')
}

function newManifest(identity: OnboardingIdentity): WorkspaceManifest {
  // Taken once, so that both times of a new manifest are equal.
  const now = new Date().toISOString()
  return {
    schemaVersion: 1,
    organizationVersion: 2,
    workspaceId: randomUUID(),
    displayName: 'Tavrin',
    tavrinName: identity.tavrinName,
    timezone: identity.timezone,
    protocolVersion,
    storageClassification: identity.storageClassification,
    memoryRoot,
    libraryRoot,
    sourceMemoryFolder,
    folders: defaultFolderNames,
    collections: defaultCollections(defaultFolderNames),
    createdAt: now,
    updatedAt: now,
  }
}

/**
 * Writes the manifest exactly as given: whoever changes one has to set `updatedAt` too.
 */
export async function writeManifest(root: string, manifest: WorkspaceManifest) {
  await writeJsonAtomically(join(root, productFolder, manifestFile), manifest)
}

/**
 * Writes the current protocol without looking at what is there, unlike the runtime instructions
 * below, where the existing text is the starting point.
 */
export async function writeProtocol(root: string, instructionsFolder: string) {
  const path = `${memoryRoot}/${instructionsFolder}/${protocolFile}`
  await writeTextFile(await new WorkspacePathGuard(root).resolve(path), protocolDocument)
}

/** Makes the AI runtime read the protocol and the context documents first. */
export async function upsertRuntimeInstructions(root: string, instructionsFolder: string) {
  const path = await new WorkspacePathGuard(root).resolve(runtimeInstructionsFile)
  // Without a file the block goes into a text that has only a heading.
  const text = (await pathExists(path)) ? await readTextFile(path) : '# Workspace instructions\n'
  const updated = upsertManagedBlock(text, `${memoryRoot}/${instructionsFolder}`)
  // Repeating the call with an unchanged block leaves the file alone, along with its modification
  // time.
  if (updated !== text) await writeTextFile(path, updated)
}

/** Fails unless the workspace has everything on which the system relies. */
export async function validateTemplate(root: string) {
  // Reading the manifest is itself the first check, as a failure there ends the validation.
  const { folders } = await readManifest(root)
  for (const folder of Object.values(folders)) {
    // A missing folder makes `stat` reject with the system's error. The product's own error is for
    // an entry that exists but is not a folder.
    const entry = await stat(join(root, memoryRoot, folder))
    if (!entry.isDirectory())
      throw new ProductError('validation-failed', 'Workspace folder is invalid', { folder })
  }
  // For these four it is enough that they exist, so the results are dropped and only a rejection
  // counts.
  await stat(join(root, libraryRoot))
  await stat(join(root, memoryRoot, folders.instructions, protocolFile))
  await stat(join(root, memoryRoot, nowFile))
  await stat(join(root, memoryRoot, sourceMemoryFolder))
  if (!hasManagedBlock(await readTextFile(join(root, runtimeInstructionsFile))))
    throw new ProductError('validation-failed', 'Managed CLAUDE.md block is missing')
}
