import type { ConnectorActionGovernor } from '../runtime/policy/ConnectorActionGovernor.ts'
import { diagnostics } from '../shared/diagnostics/DiagnosticsFacade.ts'
import type { MailboxDraftSaveResult, MailDraftSaveRequest } from './MailSource.ts'

/** What is recorded of the one change that a run may make. */
export type RecordedSave = (
  operationId: string,
) => ReturnType<ConnectorActionGovernor['receiptForRun']>

/** Saves a draft once. Whatever is thrown meanwhile, only the records tell how it has ended. */
export async function attemptSave(
  { account, operationId, signal }: MailDraftSaveRequest,
  recordedSave: RecordedSave,
  save: () => Promise<unknown>,
) {
  try {
    await save()
  } catch (error) {
    if (!signal?.aborted) {
      diagnostics.capture('email.draft-issue', error, {
        stage: 'runtime',
        outcome: 'partial',
        resource: 'mail',
        provider: account.provider === 'gmail' ? 'google' : 'microsoft',
      })
    }
  }
  return saveOutcome(await recordedSave(operationId))
}

/** How a draft save has ended, also one that a crash has cut off. */
export function saveOutcome({
  receipt,
  wasAllowed,
}: Awaited<ReturnType<RecordedSave>>): MailboxDraftSaveResult {
  const { status, providerOperationId: draftId = null, receiptId = null } = receipt ?? {}
  if (status === 'succeeded' && draftId) return { state: 'saved', draftId, revision: receiptId }
  const isFailed = !wasAllowed || status === 'failed' || status === 'blocked'
  return { state: isFailed ? 'failed' : 'uncertain', draftId: null, revision: receiptId }
}
