/*
 * Connects the review panel and the job rows to the bridge. The picture comes in as a prop, while
 * the journey is taken from shared state and the sources from their own hook. Choosing material
 * updates the sources; retrying a job or accepting partial results replaces the journey. These
 * actions share one useAction, so while one runs the controls of the others are disabled, and a
 * failure appears above the panel.
 */
import { useEffect } from 'react'
import { useNavigate } from 'react-router'
import {
  isSetupJourneyOpen,
  type SetupJourney,
} from '../../../../../shared/records/setupJourney.ts'
import type { WorkingPicture } from '../../../../../shared/records/workingPicture.ts'
import { BridgeClient } from '../../client/BridgeClient.ts'
import { stepErrorMessage } from '../../client/bridgeErrors.ts'
import { Button } from '../../elements/Button.tsx'
import { LoadingPanel } from '../../elements/LoadingPanel.tsx'
import { Notice } from '../../elements/Notice.tsx'
import { setSetupJourney, useSetupJourney } from '../../state/setupJourney.ts'
import { useAction } from '../../state/useAction.ts'
import { useSetupSources } from '../useSetupSources.ts'
import styles from './review.module.css'
import { SetupJobRow } from './SetupJobRow.tsx'
import { plannedReviewJobs } from './setupReviewSummary.ts'
import { WorkingReviewPanel } from './WorkingReviewPanel.tsx'

/**
 * No copy of the picture is kept here; a changed one goes up through onPicture.
 */
interface Props {
  picture: WorkingPicture
  onPicture: (picture: WorkingPicture) => void
}

/** The priorities together with the review of the sources that they rest on. */
export function SetupReviewContainer({ picture, onPicture }: Props) {
  const navigate = useNavigate()
  const journey = useSetupJourney()
  const { sources, failure: readFailure, take } = useSetupSources()
  const { run, running, failure } = useAction<string>()
  // Decides both whether partial results may be accepted and whether a view is reported. A stale
  // picture does not count, even with priorities in it.
  const isReady = picture.priorities.length > 0 && !picture.stale
  useReportedView(journey, picture, isReady)
  const isBusy = running !== null
  // There is room for one message, and the failure of what the user has just done comes before
  // that of reading the sources.
  const error = failure ?? readFailure
  return (
    <div className={styles.review}>
      {error && <Notice tone="danger">{error}</Notice>}
      {journey ? (
        <WorkingReviewPanel
          journey={journey}
          picture={picture}
          sources={sources}
          busy={isBusy}
          onPicture={onPicture}
          onSources={take}
          onChoose={(mode) =>
            run(
              'choose',
              async () => take(await BridgeClient.chooseSetupSources('documents', mode)),
              stepErrorMessage,
            )
          }
          progress={plannedReviewJobs(journey).map((job) => (
            <SetupJobRow
              key={job.jobId}
              job={job}
              busy={isBusy}
              pictureStatus={job.kind === 'working-picture' ? statusOf(picture) : null}
              onNavigate={navigate}
              onRetry={() =>
                run(
                  `retry ${job.kind}`,
                  async () => setSetupJourney(await BridgeClient.retrySetupJob(job.kind)),
                  stepErrorMessage,
                )
              }
            />
          ))}
        />
      ) : (
        <LoadingPanel>Loading review…</LoadingPanel>
      )}
      {journey && isReady && isIncomplete(journey) && (
        <div>
          <Button
            disabled={isBusy}
            onClick={() =>
              run(
                'accept',
                async () => setSetupJourney(await BridgeClient.acceptSetupPartial()),
                stepErrorMessage,
              )
            }
          >
            Use available results
          </Button>
        </div>
      )}
    </div>
  )
}

/** The review has ended, but not everything could be read. */
const isIncomplete = ({ lifecycle, recentStatus }: SetupJourney) =>
  lifecycle !== 'completed' &&
  lifecycle !== 'ready' &&
  (recentStatus === 'needs-attention' || recentStatus === 'cancelled')

/**
 * An empty list is named first, so a picture that is both empty and stale reads 'No priorities
 * identified yet'.
 */
function statusOf({ priorities, stale }: WorkingPicture) {
  if (priorities.length === 0) return 'No priorities identified yet'
  return stale ? 'Waiting for an update' : 'Priorities ready'
}

/** The maker learns that somebody has seen priorities, where the user allows that. */
function useReportedView(
  journey: SetupJourney | null,
  { revision, priorities }: WorkingPicture,
  isReady: boolean,
) {
  // Nothing is reported while the journey is unknown or still open, even if the picture is ready.
  const isSeen = journey !== null && !isSetupJourneyOpen(journey) && isReady
  const { length } = priorities
  // biome-ignore lint/correctness/useExhaustiveDependencies: each other picture is seen anew.
  useEffect(() => {
    // Going from revision 3 to 4 reports again while isSeen holds, and so does a changed number of
    // priorities within one revision. A failed report is dropped, because the user has no part in
    // it and nothing here depends on it.
    if (isSeen) BridgeClient.reportWorkingPictureViewed().catch(() => {})
  }, [isSeen, revision, length])
}
