/*
 * Creates a workspace on disk, writes the given documents into its vault and opens a memory
 * repository over it. `write` and `read` go straight to the files, past the repository.
 * Repositories from `openAgain` share only the folders on disk, which lets a test play two
 * applications at once.
 */
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { onTestFinished } from 'vitest'
import { defaultCommunicationStyle } from '../../src/shared/records/defaultCommunicationStyle.ts'
import { WorkspaceWriteCoordinator } from '../../src/workspace/coordination/WorkspaceWriteCoordinator.ts'
import { createWorkspace } from '../../src/workspace/createWorkspace.ts'
import { MemoryRepository } from '../../src/workspace/repository/MemoryRepository.ts'

/** A new workspace in a temporary folder that goes with the test, and its memory, opened. */
export async function openMemory(documents: Record<string, string | Uint8Array> = {}) {
  const home = await mkdtemp(join(tmpdir(), 'memory-'))
  // Registered right after the folder is made, so it is removed even when creating the workspace
  // fails. The retries help where a file is still held for a moment, as on Windows.
  onTestFinished(() => rm(home, { recursive: true, force: true, maxRetries: 5 }))
  const root = join(home, 'Work')
  await createWorkspace(root, {
    executiveName: 'Ada',
    tavrinName: 'Tavrin',
    timezone: 'Europe/Berlin',
    communication: { ...defaultCommunicationStyle },
    storageClassification: 'local',
  })
  const place = (path: string) => join(root, 'vault', path)
  const write = async (path: string, text: string | Uint8Array) => {
    await mkdir(dirname(place(path)), { recursive: true })
    await writeFile(place(path), text)
  }
  // Done before the first `openAgain`, so the repository finds these documents when it opens.
  for (const [path, text] of Object.entries(documents)) await write(path, text)

  const turns = join(home, 'turns')
  /** Another application that works on the same memory. */
  const openAgain = async (waitMs = 30_000) => {
    // Each repository has its own coordinator, and the common `turns` folder is what links them. A
    // short `waitMs` keeps a test of a blocked write quick.
    const writes = new WorkspaceWriteCoordinator(waitMs, turns)
    const memory = new MemoryRepository({ writes, timezone: () => 'Europe/Berlin' })
    await memory.open(root)
    return memory
  }
  return {
    root,
    turns,
    memory: await openAgain(),
    openAgain,
    write,
    read: (path: string) => readFile(place(path), 'utf8'),
  }
}
