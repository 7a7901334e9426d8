import type { MemorySearchResult } from '../../../../shared/memory/memoryDocument.ts'
import { titleCaseSlug } from '../helpers/titleCaseSlug.ts'
import { MemoryRow } from '../memory/MemoryRow.tsx'
import { previewWithoutTitle } from '../memory/previewWithoutTitle.ts'
import { useTimeFormat } from '../state/useTimeFormat.ts'
import { findMatch } from './findMatch.ts'

interface Props {
  result: MemorySearchResult
  query: string
  onSelect: (documentId: string) => void
}

export function SearchResultRow({ result, query, onSelect }: Props) {
  const { id, title, kind, updatedAt } = result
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
      onClick={() => onSelect(id)}
    />
  )
}

/** A row has room for little: unless the title shows why it was found, it begins near the match. */
function previewOfMatch(result: MemorySearchResult, query: string) {
  const text = previewWithoutTitle(result)
  const start = findMatch(result.title, query) ? 0 : (findMatch(text, query)?.start ?? 0)
  return start < 60 ? text : `… ${text.slice(text.lastIndexOf(' ', start - 30) + 1)}`
}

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
