/*
 * Builds the workspace manager, the memory repository, the tools on it and the watchers, once for
 * the whole run of the application. They follow the open workspace through the shell's `workspace`
 * and are not made anew for each one. What the repository keeps between starts is tied to the
 * build's id.
 */
import { setFileReplacer } from '../../../shared/node/storage/fileReplacer.ts'
import { RequiredFileReader } from '../../../shared/node/storage/RequiredFileReader.ts'
import { protectedFileReplacer } from '../../../workspace/coordination/protectedFileReplacer.ts'
import { DocumentCache } from '../../../workspace/repository/DocumentCache.ts'
import { MemoryRepository } from '../../../workspace/repository/MemoryRepository.ts'
import { WordsFile } from '../../../workspace/repository/WordsFile.ts'
import { ControlledMemoryTools } from '../../../workspace/tools/ControlledMemoryTools.ts'
import { WorkspaceManager } from '../../../workspace/WorkspaceManager.ts'
import type { Foundations } from '../../ApplicationServices.ts'
import { describeEnvironment } from '../../diagnostics/describeEnvironment.ts'
import { packagedFileOperations } from '../../workspace/packagedFileOperations.ts'
import { WorkspaceWatchers } from '../../workspace/WorkspaceWatchers.ts'

export interface ApplicationMemory {
  /**
   * The tools and the watchers work on this same manager and repository, so a second instance
   * beside them would not share their state.
   */
  manager: WorkspaceManager
  memory: MemoryRepository
  memoryTools: ControlledMemoryTools
  watchers: WorkspaceWatchers
}

/** The one memory, which is pointed at each workspace that opens. */
export async function startMemory(foundations: Foundations): Promise<ApplicationMemory> {
  const { desktop, shell, shutDown, writes, deviceKey, userData, sendToWindow } = foundations
  const packagedProgram = packagedFileOperations(desktop.application)
  // Done before the manager and the repository exist, so neither can write a file before the
  // replacer is set. Without a packaged program the replacer stays as it was.
  if (packagedProgram) setFileReplacer(protectedFileReplacer(packagedProgram))
  const { workspace } = shell
  const { buildId } = describeEnvironment(desktop.application)
  const manager = new WorkspaceManager(writes)
  const retentionReader = new RequiredFileReader(2000)
  shutDown.onEnd(() => retentionReader.close())
  // A build that cannot tell itself from others reads everything at each start.
  const isKnown = buildId !== 'unavailable'
  // With the build id 'unavailable' both `cache` and `words` are undefined; with any other id both
  // get a folder in the user data and that id.
  const memory = new MemoryRepository({
    writes,
    deviceKey,
    // A function, because the zone belongs to the open workspace and can change while the
    // repository lives.
    timezone: () => workspace.timezone(),
    retentionReader,
    cache: isKnown ? new DocumentCache({ folder: userData('memory-cache'), buildId }) : undefined,
    words: isKnown ? new WordsFile({ folder: userData('memory-words'), buildId }) : undefined,
  })
  const watchers = new WorkspaceWatchers({ workspace, memory, manager, sendToWindow })
  return { manager, memory, memoryTools: new ControlledMemoryTools(memory), watchers }
}
