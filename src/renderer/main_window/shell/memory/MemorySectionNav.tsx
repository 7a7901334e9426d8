/*
 * Draws the bar with links to views, collections and tools, and swaps the collection links for a
 * menu when the three groups are wider than the bar. useCompactBar decides this by measuring the
 * rendered elements, so it depends on the order of the bar's children. The collection links stay
 * in the page even while the menu replaces them, hidden and inert, because their width tells when
 * there is room again.
 */
import { ChevronDown } from 'lucide-react'
import { type RefObject, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { useLocation, useNavigate } from 'react-router'
import type { MemoryCollection } from '../../../../shared/memory/memoryDocument.ts'
import { Menu } from '../elements/Menu.tsx'
import { PageLink } from '../elements/PageLink.tsx'
import { collectionIdFromPath, memoryCollectionPath } from '../state/AppRoutes.ts'
import type { LinkedPage } from '../state/LinkedPage.ts'
import { collectionsInOrder } from './collectionsInOrder.ts'
import styles from './MemorySectionNav.module.css'

interface Props {
  views: LinkedPage[]
  tools: LinkedPage[]
  collections: MemoryCollection[]
}

/** Leads through the memory; where there is no room for the collections, they become a menu. */
export function MemorySectionNav({ views, tools, collections }: Props) {
  const ordered = useMemo(() => collectionsInOrder(collections), [collections])
  const bar = useRef<HTMLElement>(null)
  const isCompact = useCompactBar(bar)
  return (
    <nav ref={bar} aria-label="Memory views" className={styles.bar}>
      <div className={styles.group}>{views.map(pageLink)}</div>
      <div className={styles.collections}>
        <div className={styles.group} data-hidden={isCompact} inert={isCompact}>
          {ordered.map(({ id, label, color }) => (
            <PageLink
              key={id}
              to={memoryCollectionPath(id)}
              title={label}
              data-color={color}
              className={styles.link}
            >
              <span className={styles.dot} />
              {label}
            </PageLink>
          ))}
        </div>
        {isCompact && <CollectionMenu collections={ordered} />}
      </div>
      <div className={styles.group}>{tools.map(pageLink)}</div>
    </nav>
  )
}

function pageLink({ path, label, icon: Icon }: LinkedPage) {
  return (
    <PageLink key={path} to={path} title={label} className={`${styles.link} ${styles.page}`}>
      <Icon size={16} strokeWidth={1.75} />
      <span>{label}</span>
    </PageLink>
  )
}

function CollectionMenu({ collections }: { collections: MemoryCollection[] }) {
  const navigate = useNavigate()
  // Null on a page that is not a collection's; the button then reads “Collections” and is not
  // marked as current.
  const shown = collectionIdFromPath(useLocation().pathname)
  const items = collections.map(({ id, label, color }) => ({
    id,
    label,
    icon: <span className={styles.dot} data-color={color} />,
    onChoose: () => navigate(memoryCollectionPath(id)),
  }))
  return (
    <Menu
      label="Memory collections"
      items={items}
      align="start"
      renderButton={(button) => (
        <button
          type="button"
          {...button}
          title="Memory collections"
          className={styles.menu}
          data-current={shown !== null}
        >
          <span>{collections.find(({ id }) => id === shown)?.label ?? 'Collections'}</span>
          <ChevronDown size={16} aria-hidden />
        </button>
      )}
    />
  )
}

/** Whether the three groups of the bar don't fit beside each other. */
function useCompactBar(bar: RefObject<HTMLElement | null>) {
  // The first measurement runs in a layout effect, so this starting value is corrected before the
  // browser paints.
  const [isCompact, setCompact] = useState(true)
  // Carries the wish for focus from the measurement to the effect below, as the menu's button
  // doesn't exist until the compact bar has rendered.
  const menuTakesFocus = useRef(false)

  useLayoutEffect(() => {
    const element = bar.current!
    // Relies on the order in the markup: views, collections, tools. The links are the first child
    // of the middle part, before the menu, so another element put ahead of them would be measured
    // instead.
    const [viewGroup, middle, utilityGroup] = element.children as unknown as HTMLElement[]
    const row = middle!.firstElementChild as HTMLElement
    const groups = [viewGroup!, row, utilityGroup!]
    const measure = () => {
      const { paddingLeft, paddingRight, columnGap } = getComputedStyle(element)
      const before = getComputedStyle(middle!)
      // Three parts have two gaps between them, hence columnGap twice. A value that is no number,
      // such as “normal”, counts as 0.
      const spaces = [paddingLeft, paddingRight, columnGap, columnGap]
        .concat(before.paddingLeft, before.borderLeftWidth)
        .map((space) => Number.parseFloat(space) || 0)
      const widths = groups.map((group) => group.offsetWidth)
      // Groups of 200, 500 and 150 pixels with 65 of spaces need 915: a bar of 914 becomes
      // compact, one of 915 does not. The padding is part of the sum because clientWidth includes
      // it.
      const needed = [...widths, ...spaces].reduce((sum, width) => sum + width)
      const isTooNarrow = needed > element.clientWidth
      // Hidden links lose the focus, which would leave the keyboard nowhere.
      if (isTooNarrow && row.contains(document.activeElement)) menuTakesFocus.current = true
      setCompact(isTooNarrow)
    }
    measure()
    const resized = new ResizeObserver(measure)
    // The groups are watched too, since a new label or font can change their width while the bar
    // keeps its own.
    for (const part of [element, ...groups]) resized.observe(part)
    return () => resized.disconnect()
  }, [bar])

  // Runs once the menu's button is in the page. The flag is cleared either way, so a later change
  // can't take the focus without cause.
  useLayoutEffect(() => {
    if (isCompact && menuTakesFocus.current) bar.current!.querySelector('button')?.focus()
    menuTakesFocus.current = false
  }, [isCompact, bar])
  return isCompact
}
