/*
 * Ties each service name to the type that the opening step of that service makes.
 * `WorkspaceOpening.add` therefore accepts under a name only a function that resolves to that
 * type, and `require` hands it out without a cast. The imports are types alone, so at run time
 * nothing here loads the opening files, though these may need the opening in turn. An opening
 * holds the services as a `Partial`, so a name listed here does not mean that its service is
 * there.
 */
import type { WorkspaceBriefing } from './openings/openBriefing.ts'
import type { WorkspaceCalendar } from './openings/openCalendar.ts'
import type { WorkspaceConnectors } from './openings/openConnectors.ts'
import type { WorkspaceConversations } from './openings/openConversations.ts'
import type { WorkspaceHealth } from './openings/openHealth.ts'
import type { WorkspaceLibrary } from './openings/openLibrary.ts'
import type { WorkspaceLibraryWatch } from './openings/openLibraryWatch.ts'
import type { WorkspaceLinkedIn } from './openings/openLinkedIn.ts'
import type { WorkspaceLocalTools } from './openings/openLocalTools.ts'
import type { WorkspaceMail } from './openings/openMail.ts'
import type { WorkspaceMemory } from './openings/openMemory.ts'
import type { WorkspaceMetrics } from './openings/openMetrics.ts'
import type { WorkspacePolicy } from './openings/openPolicy.ts'
import type { WorkspacePriorities } from './openings/openPriorities.ts'
import type { WorkspaceRoutines } from './openings/openRoutines.ts'
import type { WorkspaceRuntime } from './openings/openRuntime.ts'
import type { WorkspaceSetup } from './openings/openSetup.ts'
import type { WorkspaceSources } from './openings/openSources.ts'
import type { WorkspaceTaskCapture } from './openings/openTaskCapture.ts'
import type { WorkspaceTasks } from './openings/openTasks.ts'

/** What an open workspace offers. A new service is declared in the file that opens it. */
export interface WorkspaceServices {
  /**
   * `WorkspaceOpening.manifest` is read from this one, and throws `runtime-unavailable` as long as
   * it is missing.
   */
  memory: WorkspaceMemory
  conversations: WorkspaceConversations
  tasks: WorkspaceTasks
  metrics: WorkspaceMetrics
  connectors: WorkspaceConnectors
  policy: WorkspacePolicy
  sources: WorkspaceSources
  localTools: WorkspaceLocalTools
  runtime: WorkspaceRuntime
  /**
   * `LibraryWatch` relies on its `catalog`, `files`, `imports` and `states`.
   */
  library: WorkspaceLibrary
  mail: WorkspaceMail
  calendar: WorkspaceCalendar
  taskCapture: WorkspaceTaskCapture
  linkedIn: WorkspaceLinkedIn
  briefing: WorkspaceBriefing
  setup: WorkspaceSetup
  priorities: WorkspacePriorities
  health: WorkspaceHealth
  libraryWatch: WorkspaceLibraryWatch
  routines: WorkspaceRoutines
}
