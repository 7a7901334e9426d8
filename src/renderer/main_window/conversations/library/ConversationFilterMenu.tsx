/*
 * Renders a popover of pickers that take their values from the shared library store and write
 * choices back with `library.arrange`, so the component keeps no state of its own. A choice
 * changes the store first, which redraws the pickers, and the library then loads the lists and
 * saves the preferences. The scope takes another route: it goes through the controller, and only
 * the rail form offers it. `isInRail` also decides the button, the labels and how far the reset
 * goes.
 */
import { Download, ListFilter } from 'lucide-react'
import { useLocation, useNavigate } from 'react-router'
import { Button } from '../../shell/elements/Button.tsx'
import { IconButton } from '../../shell/elements/IconButton.tsx'
import { Picker } from '../../shell/elements/Picker.tsx'
import { Popover } from '../../shell/elements/Popover.tsx'
import { AppRoutes } from '../../shell/state/AppRoutes.ts'
import { useConversations } from '../ConversationController.ts'
import { ConversationExportButton } from '../export/ConversationExportButton.tsx'
import styles from './ConversationFilterMenu.module.css'
import { defaultPreferences, isDefaultView } from './Library.ts'
import { scopes } from './scopes.ts'

/**
 * `as const` here and below keeps the values as literal types instead of plain strings, so that a
 * choice can be checked against the type of its preference.
 */
const readStates = [
  { value: 'all', label: 'All' },
  { value: 'unread', label: 'Unread' },
  { value: 'attention', label: 'Needs attention' },
] as const
/**
 * ConversationViewNotice reads the number at the front of these values: '30d' becomes 30 and then
 * "Past 30 days". Another period must therefore begin with its number of days, or that notice has
 * nothing to show.
 */
const activities = [
  { value: 'any', label: 'Any time' },
  { value: '7d', label: 'Past 7 days' },
  { value: '30d', label: 'Past 30 days' },
  { value: '90d', label: 'Past 90 days' },
] as const
const groupings = [
  { value: 'date', label: 'Date' },
  { value: 'none', label: 'None' },
] as const
/**
 * The library sends the chosen value along with its request and does not sort the rows itself, so
 * a new order has to be known on the other side of the bridge too.
 */
const sorts = [
  { value: 'recent', label: 'Most recent' },
  { value: 'oldest', label: 'Oldest first' },
  { value: 'title', label: 'Title' },
] as const

/** In the rail, it also holds what the page of all conversations has in its toolbar. */
export function ConversationFilterMenu({ isInRail = false }: { isInRail?: boolean }) {
  const controller = useConversations()
  const { library } = controller
  const scope = library.use((state) => state.scope)
  const preferences = library.use((state) => state.preferences)
  // Looks at the scope and the preferences but not at the search, so a search alone does not make
  // the rail's button look pressed.
  const isDefault = library.use(isDefaultView)
  const navigate = useNavigate()
  const { pathname } = useLocation()
  const { lastActivity, groupBy, sort, readState } = preferences

  return (
    <Popover
      // It would stay open over the page to which it leads.
      key={pathname}
      label={isInRail ? 'Conversation options' : 'Conversation filters'}
      align={isInRail ? 'start' : 'end'}
      className={styles.menu}
      renderButton={(button) =>
        isInRail ? (
          <IconButton
            {...button}
            small
            label="Conversation options"
            title={scope === 'active' ? 'Conversation options' : `Showing ${scope} conversations`}
            aria-pressed={!isDefault}
            icon={<ListFilter size={16} strokeWidth={1.75} />}
          />
        ) : (
          <Button {...button} icon={<ListFilter size={16} aria-hidden />}>
            Filters
          </Button>
        )
      }
    >
      {isInRail && (
        <>
          <Button
            kind="quiet"
            icon={<Download size={16} aria-hidden />}
            onClick={() => navigate(AppRoutes.conversationImport)}
          >
            Import conversations
          </Button>
          <ConversationExportButton kind="quiet" />
          <Picker
            label="Status"
            options={scopes}
            value={scope}
            onChange={(next) => controller.showScope(next)}
          />
        </>
      )}
      <Picker
        label="Attention"
        options={readStates}
        value={readState}
        onChange={(next) => library.arrange({ readState: next })}
      />
      <Picker
        label="Last activity"
        options={activities}
        value={lastActivity}
        onChange={(next) => library.arrange({ lastActivity: next })}
      />
      <Picker
        label="Group by"
        options={groupings}
        value={groupBy}
        onChange={(next) => library.arrange({ groupBy: next })}
      />
      <Picker
        label="Sort"
        options={sorts}
        value={sort}
        onChange={(next) => library.arrange({ sort: next })}
      />
      <Button
        kind="quiet"
        onClick={() => {
          // The defaults are in the store before `arrange` first waits, so the calls below need
          // not wait for the saving. `search` restarts the timer that `arrange` has set, and the
          // two lead to one load.
          void library.arrange(defaultPreferences)
          // Outside the rail, the scope and the search have no control in this menu, so its reset
          // leaves them alone.
          if (!isInRail) return
          controller.showScope('active')
          library.search('')
        }}
      >
        Reset to defaults
      </Button>
    </Popover>
  )
}
