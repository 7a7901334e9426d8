/*
 * Draws the navigation rail: the toggle, the global actions, links built from the page table, and
 * a foot with the version. Whether it is open is decided by the parent, so each press of the
 * toggle or the veil only reports the wanted state through `onOpenChange`. When the rail lies over
 * the page, a veil is drawn with it that moves the focus into the rail, closes it on Escape or a
 * click, and hands the focus back when it goes. Links find out by themselves, from the router's
 * path, whether they are current.
 */
import {
  Check,
  MessageSquarePlus,
  PanelLeftClose,
  PanelLeftOpen,
  Search,
  SmilePlus,
} from 'lucide-react'
import { type Ref, type RefObject, useEffect, useEffectEvent, useRef } from 'react'
import { useLocation } from 'react-router'
import type { SetupJourney } from '../../../../shared/records/setupJourney.ts'
import { BrandMark } from '../elements/BrandMark.tsx'
import { IconButton } from '../elements/IconButton.tsx'
import { onEscape } from '../elements/onEscape.ts'
import { PageLink } from '../elements/PageLink.tsx'
import { prepareExplorer } from '../memory/MemoryExplorerLoader.tsx'
import { AnnouncementsNavButton } from '../service/announcements/AnnouncementsNavButton.tsx'
import { openFeedback } from '../service/feedback/openFeedback.ts'
import { AppRoutes } from '../state/AppRoutes.ts'
import type { LinkedPage } from '../state/LinkedPage.ts'
import styles from './NavRail.module.css'
import { pageLinks, setupLink } from './pages.tsx'

interface Props {
  open: boolean
  /** It lies over the page, which has no room for it. */
  isOver: boolean
  /**
   * Gets the wanted state, not a toggle signal: the rail's button passes the opposite of `open`,
   * the veil passes false.
   */
  onOpenChange: (open: boolean) => void
  /** "Ctrl+" or "⌘", before the letter of a shortcut. */
  controlKey: string
  askLabel: string
  /**
   * The rail only shows the letters J and K beside these two actions, and binds no keys for them
   * itself.
   */
  onAsk: () => void
  onSearch: () => void
  /** Open work that waits for the user. */
  attentionCount: number
  /**
   * While this is null but `hasVersion` is true, an open rail draws the foot empty, which holds
   * its place.
   */
  version: { version: string; isPackaged: boolean } | null
  /** It has a place also while it is being read, or what is above would move. */
  hasVersion: boolean
  onOpenAbout: () => void
  /**
   * Receives the element between the destinations and the utilities. The rail puts nothing into
   * it, and hides it from assistive technology while collapsed.
   */
  contextRef: Ref<HTMLDivElement>
  /** For whoever has not begun it yet. */
  setup: SetupJourney | null
}

/** The window's left edge: where to go, and what to do from anywhere. */
export function NavRail({
  open,
  isOver,
  onOpenChange,
  controlKey,
  askLabel,
  onAsk,
  onSearch,
  attentionCount,
  version,
  hasVersion,
  onOpenAbout,
  contextRef,
  setup,
}: Props) {
  // Shared with the veil, which has to find the rail's first button and to tell whether the focus
  // is still inside.
  const rail = useRef<HTMLElement>(null)
  const toggleLabel = open ? 'Collapse navigation' : 'Expand navigation'
  return (
    <>
      {isOver && <Veil rail={rail} onClose={() => onOpenChange(false)} />}
      <nav ref={rail} className={styles.rail} data-open={open} aria-label="Application">
        <div className={styles.brand}>
          <BrandMark size={26} />
          {open && <span>Tavrin</span>}
          <IconButton
            label={toggleLabel}
            aria-expanded={open}
            small
            icon={open ? <PanelLeftClose size={16} /> : <PanelLeftOpen size={16} />}
            onClick={() => onOpenChange(!open)}
          />
        </div>

        <fieldset className={styles.actions} aria-label="Global actions">
          <button
            type="button"
            className={styles.ask}
            title={`${askLabel} (${controlKey}J)`}
            onClick={onAsk}
          >
            <MessageSquarePlus size={18} strokeWidth={1.75} aria-hidden />
            <span className={styles.label}>{askLabel}</span>
            {open && <kbd>{controlKey}J</kbd>}
          </button>
          <button
            type="button"
            className={styles.search}
            title={`Search (${controlKey}K)`}
            onClick={onSearch}
          >
            <Search size={18} strokeWidth={1.75} aria-hidden />
            <span className={styles.label}>Search</span>
            {open && <kbd>{controlKey}K</kbd>}
          </button>
        </fieldset>

        <ul className={styles.group} aria-label="Primary destinations">
          {setup && (
            <li>
              <Destination
                item={setupLink}
                badge={0}
                isReady={setup.recentStatus === 'completed'}
              />
            </li>
          )}
          {pageLinks('rail').map((item) => (
            <li key={item.path}>
              <Destination item={item} badge={item.path === AppRoutes.work ? attentionCount : 0} />
            </li>
          ))}
        </ul>

        <div ref={contextRef} className={styles.context} aria-hidden={!open} />

        <ul className={styles.group} aria-label="Application utilities">
          {pageLinks('rail-foot').map((item) => (
            <li key={item.path}>
              <Destination item={item} badge={0} />
            </li>
          ))}
          <li>
            <button
              type="button"
              className={styles.item}
              aria-label="Send feedback"
              title="Send feedback"
              onClick={() => openFeedback()}
            >
              <SmilePlus size={18} strokeWidth={1.75} aria-hidden />
              <span className={styles.label}>Feedback</span>
            </button>
          </li>
          <li>
            <AnnouncementsNavButton className={styles.item} labelClassName={styles.label} />
          </li>
        </ul>

        {open && hasVersion && (
          <div className={styles.foot}>
            {version && <VersionFooter {...version} onOpenAbout={onOpenAbout} />}
          </div>
        )}
      </nav>
    </>
  )
}

interface VeilProps {
  rail: RefObject<HTMLElement | null>
  onClose: () => void
}

/** Lies over the page while the rail does. The keyboard is in the rail until it closes. */
function Veil({ rail, onClose }: VeilProps) {
  // Refs are attached before effects run, so `rail.current` is set here although the veil comes
  // ahead of the rail in the tree. The rail must contain at least one button, or the focus call
  // fails.
  useEffect(() => {
    // Read before the focus moves, since afterwards it would be the rail's own button.
    const before = document.activeElement
    const element = rail.current!
    element.querySelector('button')!.focus()
    return () => {
      // The focus goes back only if it is still in the rail. When the user has already moved it
      // elsewhere, closing must not pull it away.
      if (element.contains(document.activeElement) && before instanceof HTMLElement) before.focus()
    }
  }, [rail])

  // The parent passes a new `onClose` with every render. An effect event calls the latest one, so
  // the listener below can be added once and still not work with an old callback.
  const press = useEffectEvent(onEscape(onClose))
  useEffect(() => {
    document.addEventListener('keydown', press)
    return () => document.removeEventListener('keydown', press)
  }, [])

  return (
    <button
      type="button"
      className={styles.veil}
      aria-label="Collapse conversation navigation"
      onClick={onClose}
    />
  )
}

interface DestinationProps {
  item: LinkedPage
  /**
   * Zero draws no badge. The drawn number stops at 99 while the hidden text keeps the full count,
   * so 120 is drawn as 99 and described as 120 work items. That text has a fixed id, so no more
   * than one destination at a time may have a count above zero.
   */
  badge: number
  isReady?: boolean
}

function Destination({ item, badge, isReady = false }: DestinationProps) {
  const { pathname } = useLocation()
  const { path, label, icon: Icon } = item
  // The others are there at once.
  const prepare = path === AppRoutes.memory ? prepareExplorer : undefined
  // Other links are current only on their exact path, but the memory link also covers what lies
  // below it. If its path is `/memory`, then `/memory/collection/clients` counts too, while the
  // added slash keeps out a path like `/memoryland`.
  const current =
    pathname === path || (path === AppRoutes.memory && pathname.startsWith(`${path}/`))
  return (
    <PageLink
      to={path}
      className={styles.item}
      title={label}
      aria-label={label}
      isCurrent={current}
      onPointerEnter={prepare}
      onFocus={prepare}
      aria-describedby={badge > 0 ? 'work-attention-count' : undefined}
    >
      <Icon size={18} strokeWidth={1.75} aria-hidden />
      <span className={styles.label}>{label}</span>
      {isReady && <Check size={16} aria-label="Ready" />}
      {badge > 0 && (
        // The number is drawn by style: as a text, it would have to be part of the link's name.
        <span className={styles.badge} data-count={Math.min(badge, 99)}>
          <span id="work-attention-count" hidden>
            {badge} work items need attention
          </span>
        </span>
      )}
    </PageLink>
  )
}

interface VersionProps {
  version: string
  isPackaged: boolean
  onOpenAbout: () => void
}

function VersionFooter({ version, isPackaged, onOpenAbout }: VersionProps) {
  // Version 1.4.0 reads `v1.4.0` in a packaged app and `v1.4.0 · Dev` otherwise.
  const text = `v${version}${isPackaged ? '' : ' · Dev'}`
  const label = `About Tavrin, ${text}`
  return (
    <button
      type="button"
      className={styles.version}
      aria-label={label}
      title={label}
      onClick={onOpenAbout}
    >
      {text}
    </button>
  )
}
