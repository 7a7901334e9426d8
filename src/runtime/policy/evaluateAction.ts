import type {
  ActionIntent,
  PolicyRule,
  WorkspacePolicy,
} from '../../shared/records/actionPolicy.ts'
import type { ActionRecord } from './ActionRecords.ts'
import { isBrowserAction } from './JudgedCall.ts'

/** What was done today, in UTC, on the user's behalf. */
interface ActionUsage {
  communicationsToday: number
  calendarMutationsToday: number
  /** Actions that failed, or of which nobody knows how they ended. */
  recentAnomalies: number
}

const communicationCapabilities: ReadonlySet<string> = new Set(['email.send', 'email.reply'])

const calendarMutationCapabilities: ReadonlySet<string> = new Set([
  'calendar.create',
  'calendar.update',
  'calendar.cancel',
  'calendar.delete',
  'calendar.rsvp',
])

/** The first rule of the user's policy that forbids an action, or the one that allows it. */
export function evaluateAction(
  { capability, connectorId, accountId, targets }: ActionIntent,
  policy: WorkspacePolicy,
  usage: ActionUsage,
): PolicyRule {
  const { communicationDailyLimit, calendarMutationDailyLimit, anomalyThreshold } = policy
  const isCommunication = communicationCapabilities.has(capability)
  const isCalendarChange = calendarMutationCapabilities.has(capability)
  const forbidden: [PolicyRule, boolean][] = [
    ['global-pause', policy.globalPaused],
    ['connector-paused', policy.pausedConnectors.includes(connectorId)],
    ['capability-paused', policy.pausedCapabilities.includes(capability)],
    ['account-not-authorized', !policy.authorizedAccounts.includes(accountId)],
    ['capability-not-enabled', !policy.enabledCapabilities.includes(capability)],
    [
      'financial-actions-disabled',
      capability.startsWith('financial.') && !policy.financialActionsEnabled,
    ],
    ['anomaly-circuit-breaker', usage.recentAnomalies >= anomalyThreshold],
    [
      'communication-daily-limit',
      isCommunication && usage.communicationsToday >= communicationDailyLimit,
    ],
    [
      'calendar-daily-limit',
      isCalendarChange && usage.calendarMutationsToday >= calendarMutationDailyLimit,
    ],
    ['target-not-authorized', !targets.every((target) => isAllowedTarget(target, policy))],
  ]
  return forbidden.find(([, holds]) => holds)?.[0] ?? 'standing-authority'
}

/** An allowed domain doesn't stand for those below it. */
function isAllowedTarget(
  target: string,
  {
    allowedRecipients,
    allowedDomains,
  }: Pick<WorkspacePolicy, 'allowedRecipients' | 'allowedDomains'>,
) {
  const isIn = (names: string[], name: string) =>
    names.some((allowed) => allowed.toLowerCase() === name.toLowerCase())
  // What stands before the last at sign may itself hold one.
  const at = target.lastIndexOf('@')
  return isIn(allowedRecipients, target) || (at >= 0 && isIn(allowedDomains, target.slice(at + 1)))
}

/** What is under way counts as done: many calls at once must not get past a limit. */
export function countUsage(
  done: readonly ActionRecord[],
  underWay: readonly ActionIntent[],
): ActionUsage {
  const succeeded = done.filter(({ receipt }) => receipt.status === 'succeeded')
  const intents = [...succeeded.map(({ intent }) => intent), ...underWay]
  const count = (capabilities: ReadonlySet<string>) =>
    intents.filter(({ capability }) => capabilities.has(capability)).length
  return {
    communicationsToday: count(communicationCapabilities),
    calendarMutationsToday: count(calendarMutationCapabilities),
    recentAnomalies: done.filter(
      ({ intent, receipt }) =>
        // A page on which clicks lead nowhere says nothing about mail.
        !isBrowserAction(intent) && ['failed', 'uncertain'].includes(receipt.status),
    ).length,
  }
}
