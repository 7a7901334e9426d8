import { type RefObject, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { NavLink, useLocation, useNavigate } from 'react-router'
import type { MemoryCollection } from '../../../../shared/memory/memoryDocument.ts'
import { collectionIdFromPath, memoryCollectionPath } from '../state/AppRoutes.ts'
import type { PageLink } from '../state/PageLink.ts'
import { collectionsInOrder } from './collectionsInOrder.ts'
import styles from './MemorySectionNav.module.css'

interface Props {
  views: PageLink[]
  tools: PageLink[]
  collections: MemoryCollection[]
}

/** Leads through the memory; where there is no room for the collections, they become a menu. */
export function MemorySectionNav({ views, tools, collections }: Props) {
  const ordered = useMemo(() => collectionsInOrder(collections), [collections])
  const bar = useRef<HTMLElement>(null)
  const menu = useRef<HTMLSelectElement>(null)
  const isCompact = useCompactBar(bar, menu)
  return (
    <nav ref={bar} aria-label="Memory views" className={styles.bar}>
      <div className={styles.group}>{views.map(pageLink)}</div>
      <div className={styles.collections}>
        <div className={styles.group} data-hidden={isCompact} inert={isCompact}>
          {ordered.map(({ id, label, color }) => (
            <NavLink
              key={id}
              to={memoryCollectionPath(id)}
              title={label}
              data-color={color}
              className={styles.link}
            >
              <span className={styles.dot} />
              {label}
            </NavLink>
          ))}
        </div>
        {isCompact && <CollectionMenu ref={menu} collections={ordered} />}
      </div>
      <div className={styles.group}>{tools.map(pageLink)}</div>
    </nav>
  )
}

function pageLink({ path, label, icon: Icon }: PageLink) {
  return (
    <NavLink key={path} to={path} title={label} className={`${styles.link} ${styles.page}`}>
      <Icon size={16} strokeWidth={1.75} />
      <span>{label}</span>
    </NavLink>
  )
}

interface MenuProps {
  ref: RefObject<HTMLSelectElement | null>
  collections: MemoryCollection[]
}

function CollectionMenu({ ref, collections }: MenuProps) {
  const navigate = useNavigate()
  const shown = collectionIdFromPath(useLocation().pathname)
  const isListed = collections.some(({ id }) => id === shown)
  return (
    <select
      ref={ref}
      aria-label="Memory collection"
      className={styles.menu}
      data-current={shown !== null}
      value={isListed ? shown! : ''}
      onChange={(event) => navigate(memoryCollectionPath(event.target.value))}
    >
      <option value="" disabled>
        Collections
      </option>
      {collections.map(({ id, label }) => (
        <option key={id} value={id}>
          {label}
        </option>
      ))}
    </select>
  )
}

/** Whether the three groups of the bar don't fit beside each other. */
function useCompactBar(
  bar: RefObject<HTMLElement | null>,
  menu: RefObject<HTMLSelectElement | null>,
) {
  const [isCompact, setCompact] = useState(true)
  const menuTakesFocus = useRef(false)

  useLayoutEffect(() => {
    const element = bar.current!
    const [viewGroup, middle, utilityGroup] = element.children as unknown as HTMLElement[]
    const row = middle!.firstElementChild as HTMLElement
    const groups = [viewGroup!, row, utilityGroup!]
    const measure = () => {
      const { paddingLeft, paddingRight, columnGap } = getComputedStyle(element)
      const before = getComputedStyle(middle!)
      const spaces = [paddingLeft, paddingRight, columnGap, columnGap]
        .concat(before.paddingLeft, before.borderLeftWidth)
        .map((space) => Number.parseFloat(space) || 0)
      const widths = groups.map((group) => group.offsetWidth)
      const needed = [...widths, ...spaces].reduce((sum, width) => sum + width)
      const isTooNarrow = needed > element.clientWidth
      // Hidden links lose the focus, which would leave the keyboard nowhere.
      if (isTooNarrow && row.contains(document.activeElement)) menuTakesFocus.current = true
      setCompact(isTooNarrow)
    }
    measure()
    const resized = new ResizeObserver(measure)
    for (const part of [element, ...groups]) resized.observe(part)
    return () => resized.disconnect()
  }, [bar])

  useLayoutEffect(() => {
    if (isCompact && menuTakesFocus.current) menu.current?.focus()
    menuTakesFocus.current = false
  }, [isCompact, menu])
  return isCompact
}
