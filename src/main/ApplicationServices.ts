import type { Desktop } from '../platform/Desktop.ts'
import type { SetupDraftStore } from '../setup/SetupDraftStore.ts'
import type { DiagnosticExports } from '../shared/node/diagnostics/DiagnosticExports.ts'
import type { DiagnosticLogger } from '../shared/node/diagnostics/DiagnosticLogger.ts'
import type { ApplicationInformation } from '../shared/records/applicationInformation.ts'
import type { WorkspaceBackupService } from '../workspace/backup/WorkspaceBackupService.ts'
import type { WorkspaceWriteCoordinator } from '../workspace/coordination/WorkspaceWriteCoordinator.ts'
import type { SendToWindow, TraceChannelOperation } from './channels/registerChannel.ts'
import type { MakerService } from './maker/MakerService.ts'
import type { ResidentModeController } from './resident/ResidentModeController.ts'
import type { ShellState } from './ShellState.ts'
import type { SettingsStore } from './settings/SettingsStore.ts'
import type { ShutDown } from './start/ShutDown.ts'
import type { ApplicationConversationImports } from './start/subsystems/startConversationImports.ts'
import type { ApplicationConversations } from './start/subsystems/startConversations.ts'
import type { ApplicationDictation } from './start/subsystems/startDictation.ts'
import type { ApplicationDocuments } from './start/subsystems/startDocuments.ts'
import type { ApplicationMemory } from './start/subsystems/startMemory.ts'
import type { ApplicationRuntime } from './start/subsystems/startRuntime.ts'
import type { RoutineNotifier } from './window/RoutineNotifier.ts'

/** What every subsystem may use from its start on. */
export interface Foundations {
  desktop: Desktop
  shell: ShellState
  shutDown: ShutDown
  settings: SettingsStore
  setupDraft: SetupDraftStore
  sendToWindow: SendToWindow
  diagnosticLog: Pick<DiagnosticLogger, 'setWorkspace'>
  diagnosticExports: Pick<DiagnosticExports, 'exportBytes'>
  trace: TraceChannelOperation
  /** Lets this process and others change the same workspace in turn. */
  writes: WorkspaceWriteCoordinator
  /** Tells this computer from others that hold a copy of the same workspace. */
  deviceKey: string
  /** The path of something in the user data folder. */
  userData: (name: string) => string
  /** Null until the application has started. */
  residentMode: () => ResidentModeController | null
  openInformationWindow: (view: ApplicationInformation['view']) => Promise<void>
  routineNotifier: Pick<RoutineNotifier, 'notify'>
  /** Quits after the current answer has left. */
  requestQuit: () => void
}

/**
 * All that lives as long as the application. A new service is declared in the file that starts its
 * subsystem; those of the open workspace are found through `shell.workspace`.
 */
export interface ApplicationServices extends Foundations, ApplicationMemory {
  documents: ApplicationDocuments
  runtime: ApplicationRuntime
  conversations: ApplicationConversations
  conversationImports: ApplicationConversationImports
  dictation: ApplicationDictation
  backups: WorkspaceBackupService
  maker: MakerService
}
