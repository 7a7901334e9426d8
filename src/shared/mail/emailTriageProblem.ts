/*
 * Turns the failures of a mail run into the one problem the user reads: a code, a summary, a way
 * out and an action. The failures are first condensed into facts, from which each part is then
 * derived on its own, with the same order of precedence: an app error, then a denied mailbox, then
 * a denied AI account, then a run that was cut off. Keep that order alike in the functions below,
 * or the advice will not fit the code and the button. Without failures, the state of the mailboxes
 * is described instead.
 */
import { latestTimestamp } from '../errors/latestTimestamp.ts'
import { isRetryableSourceFailure, type MailSourceFailure } from '../errors/sourceFailure.ts'
import { providerDisplayName } from '../records/aiProviders.ts'
import type { MailSourceState } from '../records/emailTriage.ts'
import type { RoutineProblem } from '../records/routineProgress.ts'
import {
  describeMailFailure,
  isAiFailure,
  isBatchIncomplete,
  mailProviderName,
} from './mailFailures.ts'

/** What the user reads of failed mail work; without failures, of the state of the mailboxes. */
export function emailTriageProblem(
  failures: MailSourceFailure[],
  state: MailSourceState,
  aiProviderId: string,
): RoutineProblem {
  if (!failures.length) return sourceStateProblem(state)
  const facts = gatherFacts(failures)
  // The latest of the times asked for, so that a retry does not come too early for one of the
  // providers. The field is left out when no failure names a time.
  const retryNotBefore = latestTimestamp(...failures.map((failure) => failure.retryNotBefore))
  return {
    code: problemCode(facts),
    summary: summarize(facts, aiProviderId),
    resolution: describeResolution(facts, providerDisplayName(aiProviderId)),
    action: problemAction(facts),
    automaticRetry: failures.every(isRetryableSourceFailure),
    diagnostics: failures,
    ...(retryNotBefore && { retryNotBefore }),
  }
}

/**
 * States without an entry in `sourceSetup`, such as `ready`, are taken for a discovery that did
 * not finish, which can be retried without the user.
 */
function sourceStateProblem(state: MailSourceState): RoutineProblem {
  const setup = sourceSetup[state]
  if (setup) {
    return {
      code: 'source-unavailable',
      summary: setup[0],
      resolution: `${setup[1]} in Tools & Connectors, then run again.`,
      action: 'connector-settings',
      automaticRetry: false,
    }
  }
  return {
    code: 'incomplete-coverage',
    summary: 'Email account discovery did not finish',
    resolution: 'Run again to retry account discovery.',
    action: 'run-again',
    automaticRetry: true,
  }
}

/** What is missing, and what the user can do about it. */
const sourceSetup: Partial<Record<MailSourceState, [string, string]>> = {
  'read-disabled': ['Email Read access is disabled', 'Enable Mail Read'],
  'not-connected': ['No email account is connected', 'Connect an email account'],
  'not-selected': ['Select an email account', 'Select an email account'],
}

type Facts = ReturnType<typeof gatherFacts>

/**
 * Collects once what the code, the texts and the action all depend on, so that they judge the same
 * failures alike.
 */
function gatherFacts(failures: MailSourceFailure[]) {
  const has = (code: MailSourceFailure['code']) => failures.some((failure) => failure.code === code)
  const denials = failures.filter(({ code }) => code === 'authentication' || code === 'permission')
  // The stage decides whom a denial concerns. A file that could not be written for lack of
  // permission is no denied mailbox, and must not send the user to the connector settings.
  const sourceDenial = denials.find(({ stage }) => stage === 'read' || stage === 'scan')
  const aiDenial = denials.find(isAiFailure)
  const appError = has('internal-error')
  const runLimit = has('run-limit')
  // Only a timeout of the AI run itself counts; a slow read or classification is told as an
  // ordinary failure.
  const timedOut = failures.some(({ stage, code }) => stage === 'runtime' && code === 'timeout')
  return {
    failures,
    has,
    appError,
    sourceDenial,
    aiDenial,
    runLimit,
    timedOut,
    /** The AI was cut off, and nothing else keeps another run from finishing. */
    interrupted:
      !appError && !sourceDenial && !aiDenial && (runLimit || timedOut || has('provider-stopped')),
  }
}

/**
 * A run can have reached its limit and timed out as well; the limit then gives the code, while the
 * summary names both.
 */
function problemCode(facts: Facts): RoutineProblem['code'] {
  if (facts.appError) return 'unknown'
  if (facts.sourceDenial) return 'source-unavailable'
  if (facts.aiDenial) return 'ai-unavailable'
  if (facts.interrupted) {
    if (facts.runLimit) return 'run-limit'
    return facts.timedOut ? 'timeout' : 'interrupted'
  }
  return facts.has('invalid-output') ? 'invalid-output' : 'incomplete-coverage'
}

/**
 * Interruptions and all lesser failures share the plain retry, so only the first three facts are
 * looked at.
 */
function problemAction({ appError, sourceDenial, aiDenial }: Facts): RoutineProblem['action'] {
  if (appError) return 'retry'
  if (sourceDenial) return 'connector-settings'
  return aiDenial ? 'ai-settings' : 'retry'
}

function summarize(facts: Facts, aiProviderId: string) {
  // An interruption is told in one sentence for all mailboxes. Other failures of the run are then
  // found only in the diagnostics.
  if (facts.interrupted) return describeInterruption(facts)
  // App errors come first and work waiting for the next batch last, so that shortening keeps the
  // sentence that matters most.
  const urgency = (failure: MailSourceFailure) =>
    failure.code === 'internal-error' ? 0 : isBatchIncomplete(failure) ? 2 : 1
  // Sorts a copy, because the same array is handed on as the diagnostics. Failures of equal
  // urgency keep their order.
  const sentences = facts.failures
    .toSorted((a, b) => urgency(a) - urgency(b))
    .map((failure) => describeMailFailure(failure, aiProviderId))
  const summary = sentences.join(' ')
  // Beyond 500 characters only the first, most urgent sentence is kept whole, instead of cutting
  // one in the middle.
  if (summary.length <= 500) return summary
  return `${sentences[0]} Additional issues and pending work are recorded in this run's details.`
}

function describeInterruption({ failures, runLimit, timedOut }: Facts) {
  // The same three signs that make `interrupted` true, so at least one failure is left here to
  // name a mailbox.
  const interrupted = failures.filter(
    ({ stage, code }) =>
      (stage === 'runtime' && code === 'timeout') ||
      code === 'run-limit' ||
      code === 'provider-stopped',
  )
  // Two failures of the same provider name it once.
  const mailboxes = [...new Set(interrupted.map(mailProviderName))].join(' and ')
  // With both facts this reads "timed out and reached its retry limit". With neither, the provider
  // stopped the run, and the general ending is used.
  const ends = [timedOut && 'timed out', runLimit && 'reached its retry limit'].filter(Boolean)
  const end = ends.join(' and ') || 'stopped before it finished'
  return `${mailboxes}: AI email work ${end}. Saved results are kept.`
}

/**
 * Gives one piece of advice even for many failures: the first branch that fits wins, from what
 * blocks everything down to single messages.
 */
function describeResolution(facts: Facts, aiProvider: string) {
  const { failures, has, appError, sourceDenial, aiDenial, interrupted } = facts
  if (appError) {
    return 'Saved results are kept. Automatic retries are paused for this app error. Retry the unfinished work after the app is fixed.'
  }
  // Only the first denied mailbox is named. A lost sign-in calls for connecting again, a missing
  // permission for a look at the access.
  if (sourceDenial) {
    const mailbox = mailProviderName(sourceDenial)
    const step =
      sourceDenial.code === 'authentication'
        ? `Reconnect ${mailbox}`
        : `Check ${mailbox} Mail Read access`
    return `${step} in Tools & Connectors, then retry the unfinished work.`
  }
  if (aiDenial) {
    const step =
      aiDenial.code === 'authentication'
        ? `Sign in to ${aiProvider}`
        : `Check the ${aiProvider} account`
    return `${step} in AI Settings, then retry.`
  }
  // Comes before the interruption, so a run that was cut off and also limited advises waiting,
  // though its code still tells of the interruption.
  if (has('rate-limit')) {
    return 'The provider limited requests. The app can retry after a short delay.'
  }
  if (interrupted) return 'Saved results are kept. Retry the unfinished work in another run.'

  const unsaved = failures.filter(({ stage }) => stage === 'storage')
  if (unsaved.length) {
    // Waiting helps only if another change was in the way every time. One failure of another kind
    // is enough to ask for a look at the workspace.
    return unsaved.every(({ issue }) => issue === 'workspace-busy')
      ? 'Another change is being saved. Try again shortly to finish saving the email results. Previously saved results are kept.'
      : 'The email results could not be saved. Check that the workspace is writable, then run again.'
  }
  if (failures.some(({ issue }) => issue === 'body-unavailable')) {
    return 'The incomplete message was not marked as reviewed. Automatic retries are paused. Retry the unfinished work to request the full message again.'
  }
  if (failures.some(isRefusedLookup)) {
    return 'The app kept the saved email information and will not repeat the unresolved lookup automatically. Retry only when fresh content is needed.'
  }
  return 'Retry the unfinished work.'
}

/**
 * The source answered that it has no such thing or does not accept the question, so asking again
 * in the same way would bring the same answer. Only lookups while reading count, not the same
 * codes from other stages.
 */
function isRefusedLookup({ stage, code }: MailSourceFailure) {
  return stage === 'read' && (code === 'not-found' || code === 'invalid-request')
}
