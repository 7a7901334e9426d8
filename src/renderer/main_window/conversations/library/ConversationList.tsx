/*
 * Turns conversations into one flat list of headings and rows for the virtual list, which draws
 * both kinds through the same `renderRow`. The grouping follows the preferences in the library,
 * while the look of a conversation is left to the caller.
 */
import { type ReactNode, useMemo } from 'react'
import type { ConversationSummary } from '../../../../shared/records/conversations.ts'
import { VirtualList } from '../../shell/elements/VirtualList.tsx'
import { useSharedNow } from '../../shell/helpers/useSharedNow.ts'
import { useTimeFormat } from '../../shell/state/useTimeFormat.ts'
import { useConversations } from '../ConversationController.ts'
import styles from './ConversationList.module.css'
import { groupConversations } from './groupConversations.ts'

/**
 * The two kinds are told apart by `'heading' in row`, so a conversation summary must never get a
 * field of that name.
 */
type Row = ConversationSummary | { heading: string }

interface Props {
  label: string
  conversations: readonly ConversationSummary[]
  /** In pixels; a function, which must stay the same, says it for each kind of row. */
  rowHeight: number | ((row: Row) => number)
  renderRow: (conversation: ConversationSummary) => ReactNode
  /** Below that of what the list stands in. */
  Heading: 'h2' | 'h3'
  className?: string
}

/** Conversations under the headings that the user has chosen. */
export function ConversationList({ conversations, renderRow, Heading, className, ...list }: Props) {
  const { library } = useConversations()
  const groupBy = library.use((state) => state.preferences.groupBy)
  // Pinned conversations are set apart in the active scope only. In the archive and the trash they
  // stay among the others.
  const pinnedApart = library.use((state) => state.scope === 'active')
  const now = useSharedNow()
  const format = useTimeFormat()
  // Two groups of 3 and 2 conversations become 7 rows, each heading right before its items. `now`
  // is among the dependencies because headings by date go out of date as time passes. The label
  // also serves as the key of its heading, so two groups must not share one.
  const rows = useMemo(
    () =>
      groupConversations(conversations, { groupBy, now, format, pinnedApart }).flatMap<Row>(
        ({ label, items }) => [{ heading: label }, ...items],
      ),
    [conversations, groupBy, now, format, pinnedApart],
  )
  return (
    <VirtualList
      {...list}
      className={className}
      items={rows}
      getKey={(row) => ('heading' in row ? `heading ${row.heading}` : row.conversationId)}
      renderRow={(row) =>
        'heading' in row ? (
          <Heading className={styles.heading}>{row.heading}</Heading>
        ) : (
          renderRow(row)
        )
      }
    />
  )
}
