import type { RunRequest } from '../shared/records/runRequests.ts'
import type { RunEvent } from '../shared/records/runs.ts'
import type {
  ModelCatalog,
  RuntimeCapabilities,
  RuntimeDescriptor,
  RuntimeHealth,
  SkillCatalog,
  UsageReport,
} from '../shared/records/runtimeStatus.ts'
import type { BrowserSignIn } from './BrowserSignIn.ts'

/** What performs model runs: the same for every AI provider. */
export interface ProviderRuntime {
  inspectHealth(): Promise<RuntimeHealth>
  /** A text that stands for the signed-in account; null when nobody is signed in. */
  inspectAccountScope(): Promise<string | null>
  /** Known without asking the agent. */
  inspectCapabilities(): Promise<RuntimeCapabilities>
  /** Catalogs and usage never fail: a record that is `unavailable` says what went wrong. */
  inspectModelCatalog(workspacePath: string): Promise<ModelCatalog>
  inspectSkillCatalog(workspacePath: string): Promise<SkillCatalog>
  inspectUsage(workspacePath: string, refresh?: boolean): Promise<UsageReport>
  /** Continues the session that `resumeSessionId` names; fails with `not-found` when it is gone. */
  start(request: RunRequest): Promise<RunHandle>
  cancel(runId: string): Promise<void>
  /** Answers what a run asked the user: by question, a list of texts. */
  respondToInteraction?(
    runId: string,
    requestId: string,
    answers: Record<string, string[]>,
  ): Promise<void>
  /** Ends all work and the runtime's process. Later calls start a new one. */
  dispose(): void
}

/** One run that has begun. */
export interface RunHandle {
  runId: string
  /** The provider's session, when it is known already. */
  sessionId: string | null
  /** For one reader. Ends after exactly one `completed` or `failed` event. */
  events: AsyncIterable<RunEvent>
  cancel(): Promise<void>
}

/** The account actions of a runtime. One runs at a time; each answers what it led to. */
export interface RuntimeSetup {
  /** The sign-in in progress, for the window to follow. */
  readonly authentication: BrowserSignIn
  inspect(): Promise<RuntimeDescriptor>
  authenticate(): Promise<RuntimeDescriptor>
  signOut(): Promise<RuntimeDescriptor>
  switchAccount(): Promise<RuntimeDescriptor>
}

/** A runtime under the names that `AiProviders` gives it. */
export interface RuntimeConnection {
  connectionId: string
  providerId: string
  setup: RuntimeSetup
  runtime: ProviderRuntime
}
