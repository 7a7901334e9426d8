import type { MailSourceFailure, SourceFailure } from '../errors/sourceFailure.ts'
import { providerDisplayName } from '../records/aiProviders.ts'

export function mailProviderName({ provider }: Pick<MailSourceFailure, 'provider'>) {
  return provider === 'gmail' ? 'Gmail' : 'Microsoft 365'
}

/** Whether work only waits for the next batch: nothing failed. */
export function isBatchIncomplete({ stage, code, issue }: SourceFailure) {
  return (
    (stage === 'classification' || stage === 'read' || stage === 'scan') &&
    code === 'incomplete' &&
    issue === 'batch-incomplete'
  )
}

/** Whether the AI failed rather than the mailbox. */
export function isAiFailure({ stage }: SourceFailure) {
  return stage === 'runtime' || stage === 'classification'
}

/** One sentence on one failure; the id is that of the AI provider that did the work. */
export function describeMailFailure(failure: MailSourceFailure, aiProviderId: string) {
  const mailbox = mailProviderName(failure)
  if (failure.code === 'internal-error') {
    return `Tavrin could not process ${mailbox} email because of an app error.`
  }
  return `${mailbox}: ${describeCause(failure, aiProviderId)}.`
}

function describeCause(failure: MailSourceFailure, aiProviderId: string) {
  const { stage, code, issue } = failure
  // Before the codes: a file that refuses to be written says nothing about access to the mailbox.
  if (stage === 'storage') {
    return issue === 'workspace-busy'
      ? 'results are waiting for another workspace change to finish saving'
      : 'results could not be saved'
  }
  const waits = isBatchIncomplete(failure)
  if (waits && stage === 'read') {
    return `${counted(failure, 'email read is', 'email reads are')} pending in the next batch`
  }
  if (waits && stage === 'scan') return 'the email scan has more work pending'
  if (code === 'authentication') {
    const account = isAiFailure(failure) ? providerDisplayName(aiProviderId) : 'account'
    return `${account} sign-in is required`
  }
  if (code === 'permission') {
    return isAiFailure(failure) ? 'AI work was denied' : 'Mail Read was denied'
  }
  if (stage === 'classification') {
    const threads = counted(failure, 'email thread needs', 'email threads need')
    return `${threads} AI review${reviewReason(failure)}`
  }
  if (stage === 'scan' && code === 'incomplete') return 'the email scan did not finish'
  return stage === 'read' ? describeRead(failure) : causePhrase(failure)
}

function reviewReason({ code, issue }: MailSourceFailure) {
  if (issue === 'source-changed') return ' after its source changed'
  if (issue === 'batch-incomplete') return ' in the next batch'
  return code === 'invalid-output' ? ' after an incomplete AI response' : ''
}

function describeRead(failure: MailSourceFailure) {
  const { code, issue } = failure
  if (issue === 'missing-item') {
    return `${counted(failure, 'requested email', 'requested emails')} could not be fully read`
  }
  if (issue === 'body-unavailable') {
    const emails = counted(failure, 'email', 'emails')
    return `the inline body of ${emails} could not be retrieved completely`
  }
  if (code === 'not-found') {
    const lookups = counted(
      failure,
      'saved email lookup no longer resolves',
      'saved email lookups no longer resolve',
    )
    return `${lookups}; saved email information was kept`
  }
  if (code === 'invalid-request') {
    const lookups = counted(failure, 'saved email lookup was', 'saved email lookups were')
    return `${lookups} rejected; saved email information was kept`
  }
  return `${counted(failure, 'email read', 'email reads')} failed (${causePhrase(failure)})`
}

function causePhrase({ stage, code }: MailSourceFailure) {
  switch (code) {
    case 'rate-limit':
      return 'provider request limit'
    case 'timeout':
      return 'request timed out'
    case 'unavailable':
      return 'temporary connection or provider failure'
    case 'provider-stopped':
      return 'the AI provider stopped before the work finished'
    case 'not-found':
      return 'the provider could not resolve the saved email lookup'
    case 'invalid-request':
      return stage === 'scan'
        ? 'the email provider rejected the scan request'
        : 'provider rejected the email lookup'
    case 'invalid-output':
      return stage === 'read' || stage === 'scan'
        ? 'unrecognized email provider response'
        : 'unusable AI result'
    case 'incomplete':
      return 'some email content was not retrieved'
    case 'run-limit':
      return 'AI run limit reached'
    default:
      return 'the email operation returned an unexpected error'
  }
}

function counted({ count }: MailSourceFailure, one: string, many: string) {
  return `${count} ${count === 1 ? one : many}`
}
