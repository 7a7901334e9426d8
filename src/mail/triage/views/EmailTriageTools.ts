import type { ToolCallContext } from '../../../runtime/RuntimePorts.ts'
import { ProductError } from '../../../shared/errors/ProductError.ts'
import type { EmailTriageRecord, EmailTriageView } from '../../../shared/records/emailTriage.ts'
import { EmailTriageToolArguments } from '../../../shared/records/productTools.ts'
import type { RunProfile } from '../../../shared/records/runProfiles.ts'
import type { TriageViews } from './TriageViews.ts'

interface Needs {
  views: Pick<TriageViews, 'view' | 'detail'>
  /** With which the run works; nothing when it has ended. */
  profileOf(runId: string): RunProfile | undefined
  /** The user seems to want to know: what is old is refreshed. */
  requestRefresh(): void
}

/** More than these no model could use; the thread tool has the rest of each. */
const mostItems = 50

/** Lets conversations see the mail that their own AI may read. */
export class EmailTriageTools {
  readonly names = Object.keys(EmailTriageToolArguments)
  #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  async execute(name: string, input: Record<string, unknown>, { runId }: ToolCallContext) {
    const { views, profileOf, requestRefresh } = this.#needs
    const profile = profileOf(runId)
    if (!profile) throw new ProductError('cancelled', 'This work is no longer active.')
    if (name === 'email_triage_thread') {
      const { threadId } = EmailTriageToolArguments.email_triage_thread.parse(input)
      return views.detail(threadId, profile)
    }
    EmailTriageToolArguments.email_triage_list.parse(input)
    requestRefresh()
    return summarize(await views.view(profile))
  }
}

function summarize({ sourceState, accounts, items, pending }: EmailTriageView) {
  return {
    sourceState,
    accounts: accounts.map(({ address, status }) => ({
      address,
      state: status.state,
      lastCompletedAt: status.lastCompletedAt,
    })),
    total: items.length,
    /** Not judged yet. */
    pending,
    items: items.slice(0, mostItems).map(showItem),
  }
}

function showItem({ thread, classification }: EmailTriageRecord) {
  const { threadId, subject, latestAt, messages } = thread
  const { disposition, reason } = classification!
  return { threadId, subject, from: messages.at(-1)!.from, latestAt, disposition, reason }
}
