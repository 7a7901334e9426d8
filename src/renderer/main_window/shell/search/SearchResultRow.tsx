/*
 * Renders one search result as a list row, with a variant for memory documents and one for
 * conversations. Both pass their texts through Marked, which highlights the place findMatch
 * reports, and end their facts with UpdatedTime. Memory previews are first shortened by
 * previewOfMatch, so that the highlight falls within the visible part.
 */
import { MessagesSquare } from 'lucide-react'
import type { MemorySearchResult } from '../../../../shared/memory/memoryDocument.ts'
import type { ConversationSummary } from '../../../../shared/records/conversations.ts'
import { ListRow } from '../elements/ListRow.tsx'
import { titleCaseSlug } from '../helpers/titleCaseSlug.ts'
import { MemoryRow } from '../memory/MemoryRow.tsx'
import { previewWithoutTitle } from '../memory/previewWithoutTitle.ts'
import { useTimeFormat } from '../state/useTimeFormat.ts'
import { findMatch } from './findMatch.ts'

interface Props<Result> {
  result: Result
  query: string
  onSelect: () => void
}

export function MemoryResultRow({ result, query, onSelect }: Props<MemorySearchResult>) {
  const { title, kind, updatedAt } = result
  return (
    <MemoryRow
      kind={kind}
      title={<Marked text={title} query={query} />}
      facts={
        <>
          Memory · {titleCaseSlug(kind)}
          {updatedAt && <UpdatedTime time={updatedAt} />}
        </>
      }
      preview={<Marked text={previewOfMatch(result, query)} query={query} />}
      onClick={onSelect}
    />
  )
}

export function ConversationResultRow({ result, query, onSelect }: Props<ConversationSummary>) {
  // An excerpt is shown just for a match in a message; otherwise the row has no preview.
  const { title, searchMatch, archivedAt, updatedAt } = result
  return (
    <ListRow
      icon={<MessagesSquare size={18} strokeWidth={1.75} />}
      color="slate"
      title={<Marked text={title} query={query} />}
      facts={
        <>
          Conversation{archivedAt && ' · Archived'}
          <UpdatedTime time={updatedAt} />
        </>
      }
      preview={
        searchMatch?.field === 'message' && <Marked text={searchMatch.excerpt} query={query} />
      }
      onClick={onSelect}
    />
  )
}

/** A row has room for little: unless the title shows why it was found, it begins near the match. */
function previewOfMatch(result: MemorySearchResult, query: string) {
  const text = previewWithoutTitle(result)
  // A match in the title, or none at all, keeps the preview at its beginning.
  const start = findMatch(result.title, query) ? 0 : (findMatch(text, query)?.start ?? 0)
  // For a match at 100, the last space at or before 70 is sought; if that is at 66, the preview
  // starts with the word at 67. A match before 60 leaves the text whole.
  return start < 60 ? text : `… ${text.slice(text.lastIndexOf(' ', start - 30) + 1)}`
}

/**
 * Marks the first match alone, cut from the original text so its case is kept.
 */
function Marked({ text, query }: { text: string; query: string }) {
  const match = findMatch(text, query)
  if (!match) return text
  return (
    <>
      {text.slice(0, match.start)}
      <mark>{text.slice(match.start, match.end)}</mark>
      {text.slice(match.end)}
    </>
  )
}

/**
 * Brings its own separator, so a row without a time has no stray dot.
 */
function UpdatedTime({ time }: { time: string }) {
  const format = useTimeFormat()
  return (
    <>
      {' · '}
      <time dateTime={time} title={`Updated ${format(time, 'exact')}`}>
        {format(time, 'dateTime')}
      </time>
    </>
  )
}
