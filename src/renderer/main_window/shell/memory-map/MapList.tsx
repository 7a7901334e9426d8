/*
 * Lists the documents as buttons in a scroller that reports its position and starts at the one it
 * is given. Selection and scroll position belong to the parent, so the list can be taken away and
 * later opened where it was. Colours and details come from the projection, matched by position.
 */
import { useLayoutEffect, useRef } from 'react'
import type { MemorySummary } from '../../../../shared/memory/memoryDocument.ts'
import { VirtualList } from '../elements/VirtualList.tsx'
import { MemoryHealthStates } from '../memory/documentHealth.ts'
import styles from './MemoryExplorer.module.css'
import type { MemoryMapNode, MemoryMapProjection } from './projectMemoryGraph.ts'

interface Props {
  documents: MemorySummary[]
  /**
   * Row n takes its colour and detail from nodes[n] without comparing ids, so documents and nodes
   * must keep the same order.
   */
  projection: MemoryMapProjection
  selectedId: string | null
  /** There is no map above it. */
  isAlone: boolean
  /** Where the user last was in it. */
  firstScrollTop: number
  onScroll: (scrollTop: number) => void
  onSelect: (documentId: string) => void
}

/** The same documents for those who can't or don't want to use the map. */
export function MapList({
  documents,
  projection,
  selectedId,
  isAlone,
  firstScrollTop,
  onScroll,
  onSelect,
}: Props) {
  const scroller = useRef<HTMLDivElement>(null)
  // Holds the value of the first render, so later changes of the prop don't pull the list about
  // while the user scrolls.
  const firstTop = useRef(firstScrollTop)
  // Runs once, before the browser paints, so the list isn't seen jumping from the top. With rows
  // of 48, a stored 480 opens at the row of index 10.
  useLayoutEffect(() => {
    scroller.current!.scrollTop = firstTop.current
  }, [])
  return (
    <div
      ref={scroller}
      className={styles.list}
      data-alone={isAlone}
      onScroll={({ currentTarget }) => onScroll(currentTarget.scrollTop)}
    >
      <VirtualList
        items={documents}
        rowHeight={48}
        getKey={({ id }) => id}
        label="Memory map list"
        renderRow={({ id, title }, index) => (
          <button
            type="button"
            aria-current={id === selectedId || undefined}
            data-color={projection.nodes[index]?.color ?? 'slate'}
            onClick={() => onSelect(id)}
          >
            <span>{title}</span>
            <small>{listRowDetail(projection.nodes[index])}</small>
          </button>
        )}
      />
    </div>
  )
}

function listRowDetail(node: MemoryMapNode | undefined) {
  if (!node) return ''
  const states = node.health.map((state) => MemoryHealthStates[state].shortLabel)
  // Empty parts are dropped, so a node without health states shows its kind with no separator
  // after it.
  return [node.kind, states.join(', ')].filter(Boolean).join(' · ')
}
