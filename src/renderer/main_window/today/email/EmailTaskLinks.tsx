/*
 * Lists the tasks tied to a mail: a finished one as plain text, the others as links to the today
 * page, with a query that searches for the task by its text.
 */
import { Link2 } from 'lucide-react'
import type { EmailTaskLink } from '../../../../shared/records/tasks.ts'
import { PageLink } from '../../shell/elements/PageLink.tsx'
import { AppRoutes } from '../../shell/state/AppRoutes.ts'
import styles from './EmailThreadGroups.module.css'

/** The tasks that came of a mail. */
export function EmailTaskLinks({ links }: { links: readonly EmailTaskLink[] }) {
  return (
    <ul aria-label="Tasks from this email" className={styles.tasks}>
      {links.map((link) => (
        <li key={link.id}>
          <Link2 size={13} aria-hidden />
          {link.state === 'done' ? (
            <span>Completed task: {link.text}</span>
          ) : (
            <PageLink to={taskPath(link)}>
              {link.state === 'suggested' ? 'Suggested task' : 'Tracked task'}: {link.text}
            </PageLink>
          )}
        </li>
      ))}
    </ul>
  )
}

/**
 * Suggested tasks open in the review view, the rest in the ledger. URLSearchParams escapes the
 * text, so "Call A & B" becomes taskSearch=Call+A+%26+B.
 */
function taskPath({ state, text }: EmailTaskLink) {
  const taskView = state === 'suggested' ? 'review' : 'ledger'
  const query = new URLSearchParams({ view: 'tasks', taskView, taskSearch: text })
  return `${AppRoutes.today}?${query}`
}
