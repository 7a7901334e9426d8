/*
 * Lists an account's posts and follower observations in a dialog and starts a CSV export from its
 * footer. Posts are ordered by their local day, latest first, and choosing one hands its id to the
 * caller. Follower rows appear in the reverse of their stored order. The state of the export
 * drives both the failure notice and the button.
 */
import { Download } from 'lucide-react'
import {
  type ContentPulseAccount,
  type PulsePost,
  postLocalDate,
} from '../../../../shared/records/contentPulse.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import {
  AppDialog,
  DialogBody,
  DialogFooter,
  DialogHeader,
} from '../../shell/elements/AppDialog.tsx'
import { Button } from '../../shell/elements/Button.tsx'
import { Notice } from '../../shell/elements/Notice.tsx'
import { PageLink } from '../../shell/elements/PageLink.tsx'
import { useAction } from '../../shell/state/useAction.ts'
import { useTimeFormat } from '../../shell/state/useTimeFormat.ts'
import { historyPath } from './linkedInPaths.ts'
import styles from './pulse.module.css'
import { formatPulseMetric, pulseDateText } from './pulseTexts.ts'

interface Props {
  account: ContentPulseAccount
  /**
   * Decides on which day a post falls, for the order of the list as well as for its label.
   */
  timeZone: string
  onSelectPost: (postId: string) => void
  onClose: () => void
}

/** Everything that is kept of the user's posts and followers. */
export function ContentHistoryDialog({ account, timeZone, onSelectPost, onClose }: Props) {
  const { observations, followers } = account
  // A post without a local date gets an empty string, which sorts below any other text and so puts
  // the post at the end of the descending list.
  const dayOf = (post: PulsePost) => postLocalDate(post, timeZone) ?? ''
  // toSorted returns a copy, so the account's own array keeps its order. Comparing b with a puts
  // 2030-05-02 before 2030-05-01, and posts of the same day stay in their stored order because the
  // sort is stable.
  const posts = account.posts.toSorted((a, b) => dayOf(b).localeCompare(dayOf(a)))
  const format = useTimeFormat()
  // While the export runs the button is disabled, which keeps a second click from starting another
  // one.
  const { run, running, failure } = useAction()
  return (
    <AppDialog ariaLabel="Diriruz Odero history" onRequestClose={onClose}>
      <DialogHeader title="Content history" closeLabel="Close history" onClose={onClose}>
        {observations.length.toLocaleString()} post observations ·{' '}
        {followers.length.toLocaleString()} follower observations
      </DialogHeader>
      <DialogBody>
        {failure && <Notice tone="danger">{failure}</Notice>}
        <ul className={styles.posts}>
          {posts.map((post) => (
            <li key={post.id}>
              <button type="button" onClick={() => onSelectPost(post.id)}>
                {pulseDateText(post, timeZone)} · {post.topic}
              </button>
            </li>
          ))}
        </ul>
        <section className={styles.history}>
          <h3>Follower history</h3>
          <table className={styles.table}>
            <thead>
              <tr>
                <th scope="col">Observed</th>
                <th scope="col">Followers</th>
                <th scope="col">Reported change</th>
              </tr>
            </thead>
            <tbody>
              {followers.toReversed().map((observation) => {
                // operationId is the row's key and has to be unique among the observations. A
                // missing reportedChange shows a dash, whereas a change of 0 is still an object
                // and is printed with its period.
                const { operationId, observedAt, reportedChange } = observation
                return (
                  <tr key={operationId}>
                    <td>{format(observedAt, 'dateTime')}</td>
                    <td>{formatPulseMetric(observation.followers)}</td>
                    <td>
                      {reportedChange
                        ? `${reportedChange.value.toLocaleString()} · ${reportedChange.period}`
                        : '—'}
                    </td>
                  </tr>
                )
              })}
            </tbody>
          </table>
        </section>
      </DialogBody>
      <DialogFooter>
        <PageLink to={historyPath('linkedin-content-pulse')}>View routine runs</PageLink>
        <Button
          icon={<Download size={16} aria-hidden />}
          busy={running !== null}
          disabled={running !== null}
          onClick={() => run('export', BridgeClient.exportContentPulse)}
        >
          Export CSV
        </Button>
      </DialogFooter>
    </AppDialog>
  )
}
