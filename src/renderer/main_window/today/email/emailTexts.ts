import { isBatchIncomplete } from '../../../../shared/mail/mailFailures.ts'
import type {
  EmailTriageRecord,
  EmailTriageView,
  MailAddress,
  MailSourceState,
} from '../../../../shared/records/emailTriage.ts'
import type { RoutineOccurrence } from '../../../../shared/records/routineOccurrence.ts'
import type { TimeFormat } from '../../shell/state/useTimeFormat.ts'

/** Stands for a failure that says nothing. */
export const unknownEmailFailure = 'Email could not be updated. Try again.'

export const MailSourceStateMessages: Record<MailSourceState, string> = {
  ready: 'Your first email check has not run yet.',
  checking: 'Checking email accounts…',
  unavailable: 'Email accounts are temporarily unavailable. Saved email and drafts are preserved.',
  'not-connected': 'Connect an email account in Settings.',
  'not-selected': 'Select an email account in Settings.',
  'read-disabled': 'Enable email read access in Settings.',
}

export const subjectText = ({ subject }: { subject: string }) => subject || '(No subject)'
export const personName = ({ name, address }: MailAddress) => name || address

/** Whoever wrote last, of those who wrote to the user if there are any. */
export function senderName({ thread: { messages } }: EmailTriageRecord) {
  const latest = messages.findLast(({ incoming }) => incoming) ?? messages.at(-1)
  return latest ? personName(latest.from) : 'Unknown sender'
}

interface Triage {
  view: EmailTriageView | undefined
  occurrence: RoutineOccurrence | null
  /** A review is on its way, or has been asked for. */
  isInProgress: boolean
}

/** How fresh the list is, in a few words. */
export function triageStatusText(triage: Triage, format: TimeFormat) {
  const { view, occurrence, isInProgress } = triage
  if (isInProgress) return progressText(occurrence)
  if (!view || view.sourceState === 'checking') return 'Checking email accounts…'
  if (view.sourceState !== 'ready') return 'Email access needs attention'
  if (isIncomplete(view)) return 'Email review incomplete'
  const checkedAt = oldestCheck(view)
  return checkedAt ? `Checked ${format(checkedAt, 'dayTime')}` : 'Not checked yet'
}

/** A review goes on in turns, and isn't new between two of them. */
export const isReviewUnderway = (occurrence: RoutineOccurrence | null) =>
  occurrence?.state === 'running' || (occurrence?.state === 'queued' && !!occurrence.progress)

function progressText(occurrence: RoutineOccurrence | null) {
  switch (occurrence?.state) {
    case 'running':
      if (occurrence.progress?.phase === 'collecting') return 'Reading email…'
      if (occurrence.progress?.phase === 'persisting') return 'Saving email results…'
      return 'Reviewing email…'
    case 'waiting-for-network':
      return 'Waiting for Internet connection'
    case 'waiting-for-capacity':
      return 'Queued · waiting for AI'
    default:
      return isReviewUnderway(occurrence) ? 'Reviewing email…' : 'Email review queued'
  }
}

/** Why no mail is listed. */
export function emptyTriageText({ view, isInProgress }: Triage & { view: EmailTriageView }) {
  if (isInProgress) return 'Results appear here as they’re saved.'
  if (view.sourceState !== 'ready' || !oldestCheck(view))
    return MailSourceStateMessages[view.sourceState]
  if (isIncomplete(view)) return 'No email results yet.'
  return view.pending > 0 ? 'Email review is waiting to continue.' : 'Nothing needs attention.'
}

/** Whether mail may be listed any moment: the panel then keeps its height, also while it is empty. */
export function isMailExpected({ view, isInProgress }: Triage) {
  const isFirstCheckDue = view?.sourceState === 'ready' && !oldestCheck(view)
  return isInProgress || view?.sourceState === 'checking' || isFirstCheckDue
}

/** The list is as old as the account that was checked first. */
function oldestCheck({ accounts }: EmailTriageView) {
  const times = accounts.flatMap(({ status }) => status.checkedAt ?? [])
  return times.sort((a, b) => Date.parse(a) - Date.parse(b))[0]
}

const isIncomplete = ({ accounts }: EmailTriageView) =>
  accounts.some(
    ({ status: { state, failures = [] } }) =>
      state === 'unavailable' || failures.some((failure) => !isBatchIncomplete(failure)),
  )
