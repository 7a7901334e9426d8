import type { LocalToolSettings } from '../../shared/records/localTools.ts'
import type { AuthorizedFolders } from './files/AuthorizedFolders.ts'

/** What one call may work with. */
export interface LocalToolCall {
  folders: AuthorizedFolders
  settings: LocalToolSettings
  /** Aborted when the run has ended, in whatever way. */
  signal: AbortSignal
}

export interface LocalToolOutcome {
  /** For the model. */
  result: Record<string, unknown>
  targetLabel: string
  summary: string
  /** The digest of what was read, written or output. */
  evidenceHash: string | null
  undoToken?: string
  exitCode?: number | null
  outputTruncated?: boolean
  /** A second copy was left behind. */
  isPartial?: boolean
}
