/*
 * Starts the subsystems one after another and merges their results into the one services object
 * that the callers get. Each spread adds a layer: memory, maker and documents on the foundations,
 * then the runtime, then conversations, and last the three that build on conversations. A new
 * subsystem has to come after the layer that holds what it needs.
 */
import type { ApplicationServices, Foundations } from '../ApplicationServices.ts'
import { adoptKnownRights } from '../workspace/ownRights.ts'
import { startBackups } from './subsystems/startBackups.ts'
import { startConversationImports } from './subsystems/startConversationImports.ts'
import { startConversations } from './subsystems/startConversations.ts'
import { startDictation } from './subsystems/startDictation.ts'
import { startDocuments } from './subsystems/startDocuments.ts'
import { startMaker } from './subsystems/startMaker.ts'
import { startMemory } from './subsystems/startMemory.ts'
import { startRuntime } from './subsystems/startRuntime.ts'

/** Each subsystem gets those that have started before it. A failure ends the start. */
export async function startSubsystems(foundations: Foundations): Promise<ApplicationServices> {
  await adoptKnownRights(foundations.settings)
  const maker = await startMaker(foundations)
  const documents = await startDocuments(foundations)
  const withMemory = { ...foundations, maker, documents, ...(await startMemory(foundations)) }
  const withRuntime = { ...withMemory, runtime: await startRuntime(withMemory) }
  const conversations = await startConversations(withRuntime)
  const withConversations = { ...withRuntime, conversations }
  // An object literal is evaluated from top to bottom, so these awaits also run in turn: imports,
  // dictation, backups.
  const services = {
    ...withConversations,
    conversationImports: await startConversationImports(withConversations),
    dictation: await startDictation(withConversations),
    backups: await startBackups(withConversations),
  }

  const { shell, shutDown } = foundations
  shutDown.onEnd(() => shell.workspace.end())
  // They read the open workspace, and a cancelled one has to remove what it has copied.
  shutDown.onEnd(() => shell.endBackups())
  return services
}
