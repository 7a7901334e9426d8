/*
 * Lets the user search memory and attach a result to the message. The typed text becomes a trimmed
 * query, a delayed search answers it, and useSuggestions links the results to the keys pressed in
 * the search field. With an empty query, the search asks for suggestions based on the conversation
 * and the draft instead. Choosing a result, pressing Escape or moving the focus elsewhere closes
 * the panel; whether it is mounted is up to the parent.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { MemorySearchResult } from '../../../../shared/memory/memoryDocument.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { describeBridgeError } from '../../shell/client/bridgeErrors.ts'
import { onEscape } from '../../shell/elements/onEscape.ts'
import { SearchField } from '../../shell/elements/SearchField.tsx'
import { KindIcon } from '../../shell/memory/KindIcon.tsx'
import { useConversations } from '../ConversationController.ts'
import styles from './MemoryPicker.module.css'
import panel from './SuggestionList.module.css'
import { SuggestionList } from './SuggestionList.tsx'
import { useSuggestions } from './useSuggestions.ts'

/** Whoever types goes on in a moment. */
const restDelay = 180

/** Finds the memory that the user wants the assistant to read. */
export function MemoryPicker({ onClose }: { onClose: () => void }) {
  const { message } = useConversations()
  const [text, setText] = useState('')
  // Trimming keeps "plan" and "plan " the same query, so a trailing space starts no new search.
  const query = text.trim()
  const { results, isSearching } = useMemorySuggestions(query)
  const head = useRef<HTMLDivElement>(null)
  // Runs once after mounting. The input is looked up inside the head, which is in the DOM by the
  // time effects run.
  useEffect(() => head.current!.querySelector('input')!.focus(), [])

  // The memory's path becomes the chip's detail, and its id is what later searches exclude.
  const choose = ({ id, title, path }: MemorySearchResult) => {
    onClose()
    message.addContexts([{ id, kind: 'memory', label: title, detail: path }])
  }
  const suggestions = useSuggestions(query, results, choose)

  // Escape hands the focus back to the message field. Closing through blur doesn't, because the
  // user has already put the focus somewhere else.
  const press = onEscape(() => {
    onClose()
    message.focus()
  })

  return (
    <fieldset
      aria-label="Reference memory"
      className={panel.panel}
      // A press beside its controls doesn't leave it.
      tabIndex={-1}
      onKeyDown={press}
      onBlur={({ currentTarget, relatedTarget }) => {
        // Another window in front changes nothing here.
        if (document.hasFocus() && !currentTarget.contains(relatedTarget)) onClose()
      }}
    >
      <div ref={head} className={styles.head}>
        <SearchField
          label="Find memory"
          placeholder="Find memory…"
          maxLength={500}
          role="combobox"
          aria-expanded={results.length > 0}
          {...suggestions.field}
          onKeyDown={(event) => suggestions.press(event)}
          value={text}
          onChange={setText}
        />
        <p>
          <strong>{query ? 'Search results' : 'Suggested'}</strong>{' '}
          {query
            ? 'Ranked across titles, tags, links, and content'
            : 'Current conversation, active work, and recency'}
        </p>
      </div>
      <div className={styles.results}>
        {results.length > 0 ? (
          <SuggestionList
            label="Memory results"
            {...suggestions.list}
            suggestions={results.map(({ id, kind, title, path }) => ({
              id,
              icon: <KindIcon kind={kind} size={16} />,
              title,
              detail: path,
            }))}
            onChoose={(index) => choose(results[index]!)}
          />
        ) : (
          <p role="status">{isSearching ? 'Finding relevant memory…' : 'No matching memory'}</p>
        )}
      </div>
    </fieldset>
  )
}

function useMemorySuggestions(query: string) {
  const { transcript, message } = useConversations()
  const [answer, setAnswer] = useState<{ query: string; results: MemorySearchResult[] } | null>(
    null,
  )

  // As an effect event it reads the current draft and turns when it runs, without making them
  // dependencies. Otherwise each change of either would start another search.
  const find = useEffectEvent(async () => {
    const { text, contexts } = message.use.getState()
    const said = transcript.use
      .getState()
      .turns.flatMap(({ userEvents }) => userEvents.map((event) => event.text))
    // Only the last two things the user said are joined with the draft: "a", "b", "c" and the
    // draft "d" give "b c d". Runs of whitespace shrink to one space, and the first 500 characters
    // are sent.
    const contextText = [...said.slice(-2), text].join(' ').replace(/\s+/g, ' ').trim()
    // Memories already attached are left out, so they don't take up any of the 8 places.
    const excludeIds = contexts.filter(({ kind }) => kind === 'memory').map(({ id }) => id)
    const sort = query
      ? { sort: 'relevance' as const }
      : { sort: 'suggested' as const, contextText: contextText.slice(0, 500) }
    try {
      // The await matters: without it a rejected search would leave the function before the catch
      // could turn it into a notice and an empty list.
      return await BridgeClient.searchMemory({ text: query, excludeIds, limit: 8, ...sort })
    } catch (error) {
      message.fail(describeBridgeError(error))
      return []
    }
  })

  useEffect(() => {
    // Clearing the timer stops a search that hasn't begun; this flag discards the answer of one
    // that has. With keys at 0 and 100 ms, the first timer is cleared and a single search starts
    // at 280 ms.
    let isWanted = true
    const timer = setTimeout(async () => {
      const results = await find()
      if (isWanted) setAnswer({ query, results })
    }, restDelay)
    return () => {
      isWanted = false
      clearTimeout(timer)
    }
  }, [query])

  // Derived by comparing queries, so no separate flag can fall out of step. With an answer for
  // "an" and the query "ann", it is true and the old results are withheld at once. Before the
  // first answer it is true as well, even for an empty query.
  const isSearching = answer?.query !== query
  return { isSearching, results: isSearching ? [] : answer.results }
}
