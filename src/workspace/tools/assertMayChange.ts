import { posix } from 'node:path'
import { ProductError } from '../../shared/errors/ProductError.ts'
import {
  customInstructionsFile,
  identityFile,
  preferencesFile,
  profileFile,
  protocolFile,
} from '../../shared/memory/workspaceLayout.ts'
import type { RunMode } from '../../shared/records/runProfiles.ts'
import type { WorkspaceManifest } from '../../shared/records/workspaceManifest.ts'
import { pathKey } from '../repository/memoryPaths.ts'

/** The run on whose behalf the model changes memory. */
export interface MemoryToolContext {
  runId: string
  mode: RunMode
  requiredCapabilities: readonly string[]
}

/** A conversation has a user who can ask for it. All other work has to be meant for it. */
export function assertChangesMemory({ mode, requiredCapabilities }: MemoryToolContext) {
  const isMaintenance = mode === 'routine' && requiredCapabilities.includes('memory.maintain')
  if (mode === 'interactive' || isMaintenance) return
  throw new ProductError('policy-blocked', 'This work may read memory, but not change it.')
}

const keptByConversations = [profileFile, preferencesFile]
const instructionFiles = [
  protocolFile,
  identityFile,
  customInstructionsFile,
  ...keptByConversations,
]

/**
 * Every later run obeys the instructions, so that a single text which the model believes could rule
 * them all. A conversation may keep what they say about the user.
 */
export function assertNoInstructions(
  path: string,
  { folders }: Pick<WorkspaceManifest, 'folders'>,
  /** Of what is only edited. */
  mode?: RunMode,
) {
  const place = keyOf(path)
  const isOneOf = (names: string[]) =>
    names.some((name) => keyOf(`${folders.instructions}/${name}`) === place)
  if (!isOneOf(instructionFiles) || (mode === 'interactive' && isOneOf(keptByConversations))) return
  const message = 'Instructions must be changed through controlled product settings'
  throw new ProductError('policy-blocked', message)
}

function keyOf(path: string) {
  return posix.join('/', pathKey(path))
}
