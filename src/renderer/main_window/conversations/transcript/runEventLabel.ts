/*
 * Turns a run event into a title and a body of plain text. The mode is looked at first: background
 * modes have fixed texts and never reach the switch, which words the other events by their type.
 * Optional parts, such as an account or a fallback reason, are joined through a filter, so that a
 * missing one leaves no stray separator.
 */
import type {
  AccountProviderFamily,
  AccountRole,
} from '../../../../shared/records/externalAccounts.ts'
import type { RunProfile } from '../../../../shared/records/runProfiles.ts'
import type { RunEvent } from '../../../../shared/records/runs.ts'
import { toolLabel } from './toolLabel.ts'

interface Label {
  title: string
  body: string
}

/** Work that nobody followed says only how it came out. */
const backgroundWork: Partial<Record<RunEvent['mode'], { failed: string; completed: Label }>> = {
  'import-review': {
    failed: 'Import planning stopped',
    completed: {
      title: 'Import planning completed',
      body: 'A bounded internal planning batch completed. Details remain in Memory Import.',
    },
  },
  'health-adjudication': {
    failed: 'Memory Health adjudication stopped',
    completed: {
      title: 'Memory Health adjudication completed',
      body: 'An isolated candidate review completed. Evidence and results remain in Memory Health.',
    },
  },
  'library-analysis': {
    failed: 'Document analysis needs attention',
    completed: {
      title: 'Document analysis completed',
      body: 'Evidence, citations, and promotion decisions remain attached to the document.',
    },
  },
}

/** What happened, in a few words and in a line. */
export function runEventLabel(event: RunEvent, assistantName: string): Label {
  // In these modes the type matters only as failed or not: a failure shows its own message, and
  // whatever else comes gets the completed text. A mode without an entry gives undefined and goes
  // on to the switch.
  const background = backgroundWork[event.mode]
  if (background)
    return event.type === 'failed'
      ? { title: background.failed, body: event.message }
      : background.completed

  // There is no default case: under strict checks the declared return type makes the compiler
  // point out an event type that was added without a label.
  switch (event.type) {
    case 'user':
      return { title: 'You', body: event.text }
    case 'session':
      return { title: event.resumed ? 'Session resumed' : 'Session started', body: event.sessionId }
    case 'assistant':
      return { title: event.partial ? 'Thinking' : assistantName, body: event.text }
    case 'interaction':
      return {
        title: event.state === 'pending' ? 'Your input is needed' : `Question ${event.state}`,
        body: event.questions.map(({ title }) => title).join('\n'),
      }
    case 'structured-output':
      return { title: 'Structured result', body: 'A validated internal result was returned.' }
    case 'token-usage':
      return {
        title: 'Usage recorded',
        body: 'Provider-reported token counts were recorded in local diagnostics.',
      }
    case 'artifact':
      return { title: 'Document opened', body: event.artifact.displayName }
    case 'tool':
      return { title: toolLabel(event.toolName), body: `Tool ${event.phase}` }
    case 'policy':
      return { title: `Policy ${event.decision}`, body: event.rule }
    case 'action':
      return {
        title: event.intent.capability,
        body: `Action reserved for ${event.intent.targets.join(', ')}`,
      }
    // An empty message with a Google work account reads "Work · Google Workspace", without a
    // leading dot, since the filter drops empty strings and null alike.
    case 'receipt': {
      const { status, message, accountProviderFamily, accountRole } = event.receipt
      const account = receiptAccountLabel(accountProviderFamily, accountRole)
      return {
        title: `Action ${status}`,
        body: [message, account].filter(Boolean).join(' · '),
      }
    }
    case 'health':
      return { title: 'Runtime health', body: event.health.message }
    case 'run-profile':
      return {
        title: 'Run configuration',
        body: [profileText(event.effective), event.fallbackReason].filter(Boolean).join(' — '),
      }
    case 'completed':
      return {
        title: 'Run complete',
        body: event.sessionId ?? 'Completed without a resumable session.',
      }
    case 'failed': {
      // A message that merely repeats the title is left out: code "cancelled" with the message
      // "Run cancelled." gives an empty body. The comparison is exact, including the full stop.
      const title = event.code === 'redirected' ? 'Response redirected' : `Run ${event.code}`
      return { title, body: event.message === `${title}.` ? '' : event.message }
    }
  }
}

/**
 * Null stands for a choice left to the provider and is spelled out, so there are always three
 * parts.
 */
function profileText({ providerId, modelId, reasoningOptionId }: RunProfile) {
  return [
    providerId,
    modelId ?? 'provider default',
    reasoningOptionId ?? 'automatic reasoning',
  ].join(' · ')
}

/** The account that an action used. */
function receiptAccountLabel(
  family: AccountProviderFamily | null | undefined,
  role: AccountRole | null | undefined,
) {
  // Without a family there is nothing to name, even if a role is known; the caller's filter
  // removes the null.
  if (!family) return null
  const provider = family === 'google-workspace' ? 'Google Workspace' : 'Microsoft 365'
  if (!role || role === 'unassigned') return provider
  return `${role === 'work' ? 'Work' : 'Personal'} · ${provider}`
}
