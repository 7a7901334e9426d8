import type { ConversationGrouping } from '../../../../shared/records/conversationArrangement.ts'
import type { ConversationSummary } from '../../../../shared/records/conversations.ts'
import type { TimeFormat } from '../../shell/state/useTimeFormat.ts'

interface Options {
  groupBy: ConversationGrouping
  now: number
  format: TimeFormat
  /** Pinned conversations have a group of their own. */
  pinnedApart: boolean
}

interface ConversationGroup {
  label: string
  items: ConversationSummary[]
}

const dayMilliseconds = 24 * 60 * 60 * 1000

/** Parts a list under headings, in the order in which they first come up. */
export function groupConversations(
  conversations: readonly ConversationSummary[],
  { groupBy, now, format, pinnedApart }: Options,
): ConversationGroup[] {
  const today = Date.parse(format(new Date(now).toISOString(), 'isoDate'))
  const labelOf = ({ pinnedAt, updatedAt }: ConversationSummary) => {
    if (groupBy === 'none') return 'All conversations'
    if (pinnedApart && pinnedAt) return 'Pinned'
    const age = (today - Date.parse(format(updatedAt, 'isoDate'))) / dayMilliseconds
    if (age === 0) return 'Today'
    if (age === 1) return 'Yesterday'
    // Also a day that is still to come: a clock has been set back.
    return format(updatedAt, age > 1 && age < 30 ? 'day' : 'month')
  }
  const groups = new Map<string, ConversationGroup>()
  for (const conversation of conversations) {
    const label = labelOf(conversation)
    const group = groups.get(label)
    if (group) group.items.push(conversation)
    else groups.set(label, { label, items: [conversation] })
  }
  return [...groups.values()]
}
