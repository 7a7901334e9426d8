import type { EmailTriageFile, MailReadTarget } from '../../shared/records/emailTriage.ts'

/**
 * Which of the stored threads somebody needs: years of mail don't fit into memory, nor into one
 * answer.
 */
export type ThreadSelection =
  /** Also by the ids of threads that were merged into others. */
  | { threadIds: readonly string[] }
  /** Those of a mailbox to which any of the targets belong. */
  | { accountIdentity: string; targets: readonly MailReadTarget[] }
  /** Those of mailboxes, with a message in this time. */
  | { accountIdentities: readonly string[]; from?: string; through?: string }
  /**
   * Those that may need another judgment: never judged, or on the user's list, or with a draft. The
   * others are looked at again only when new mail comes.
   */
  | { accountIdentity: string; reviewable: true }

/** Reads the triage state of a workspace; its `records` are the selected threads alone. */
export interface TriageReader {
  project<Result>(
    selection: ThreadSelection,
    projection: (state: EmailTriageFile) => Result,
  ): Promise<Result>
}
