/*
 * Describes the scope and the filters now in force and offers one button to reset them, or shows
 * nothing in the plain active view. It reads the library's state directly, so it follows changes
 * made in any menu.
 */
import { Button } from '../../shell/elements/Button.tsx'
import { useConversations } from '../ConversationController.ts'
import styles from './ConversationViewNotice.module.css'
import { scopes } from './scopes.ts'

/** Says why a list does not show everything, and leads back to where it does. */
export function ConversationViewNotice() {
  const controller = useConversations()
  const { scope, search, preferences } = controller.library.use()
  const { readState, lastActivity } = preferences
  // Filters that are off yield a falsy entry, which is dropped at the end. Unread with '7d' gives
  // "Unread · Past 7 days". Sorting and grouping are left out, as they hide no conversations.
  const filters = [
    readState === 'unread' && 'Unread',
    readState === 'attention' && 'Needs attention',
    lastActivity !== 'any' && `Past ${Number.parseInt(lastActivity, 10)} days`,
    search.trim() && 'Search',
  ].filter(Boolean)
  if (scope === 'active' && filters.length === 0) return null
  return (
    <fieldset className={styles.notice} aria-label="Conversation view">
      <p role="status">
        <strong>{scopes.find(({ value }) => value === scope)!.label}</strong>
        {filters.length > 0 && ` ${filters.join(' · ')}`}
      </p>
      <Button kind="quiet" small onClick={() => controller.resetView()}>
        {scope === 'active' ? 'Clear filters' : 'Back to active'}
      </Button>
    </fieldset>
  )
}
