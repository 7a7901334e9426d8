/*
 * Reduces a conversation and its run to a single state, drawn as a marker through `data-state` and
 * named by the same label for screen readers and the tooltip.
 */
import type { ConversationSummary } from '../../../../shared/records/conversations.ts'
import styles from './ConversationStatusMarker.module.css'

interface Props {
  conversation: ConversationSummary
  /** It is being answered. */
  isRunning: boolean
}

/**
 * The keys are the values of `attention` other than 'none', which `statusOf` sorts out before it
 * looks here.
 */
const attentionLabels = {
  'awaiting-input': 'Waiting for your input',
  blocked: 'Action blocked',
  failed: 'Response failed',
  uncertain: 'Outcome needs review',
}

/** Says by form and colour how a conversation stands. */
export function ConversationStatusMarker({ conversation, isRunning }: Props) {
  const { state, label } = statusOf(conversation, isRunning)
  return (
    <span
      role="img"
      className={styles.marker}
      data-state={state}
      aria-label={label}
      title={label}
    />
  )
}

/**
 * The first match wins, from the most pressing state to the least. An unread conversation whose
 * attention is 'failed' shows "Response failed", and while a new answer is running it shows the
 * progress instead.
 */
function statusOf({ attention, unread }: ConversationSummary, isRunning: boolean) {
  if (isRunning) return { state: 'running', label: 'Response in progress' }
  if (attention !== 'none') return { state: attention, label: attentionLabels[attention] }
  if (unread) return { state: 'unread', label: 'Unread response' }
  return { state: 'read', label: 'Read' }
}
