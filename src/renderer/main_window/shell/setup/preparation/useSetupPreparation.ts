/*
 * Drives the first review for the page that shows it: starting, restarting, leaving, and opening
 * the first day. Each action goes through one useAction, so they share a running state and a
 * failure text, and the journey that the bridge answers with goes into the shared journey state.
 * The results are read beside it and count as found only when their revision agrees with that
 * journey. Opening the day ends in a wait, which useOpening gives up on a problem, an error or a
 * timeout.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { useLocation, useNavigate } from 'react-router'
import { isSameJson } from '../../../../../shared/isSameJson.ts'
import type { SetupJourney, SetupTaskItem } from '../../../../../shared/records/setupJourney.ts'
import type { SetupSourceSelection } from '../../../../../shared/records/setupSources.ts'
import type { WorkingPicture } from '../../../../../shared/records/workingPicture.ts'
import { usablePriorities } from '../../../../../shared/setup/usablePriorities.ts'
import { useTodayTasksSnapshot } from '../../../today/tasks/todayTasksSnapshot.ts'
import { BridgeClient } from '../../client/BridgeClient.ts'
import { stepErrorMessage } from '../../client/bridgeErrors.ts'
import { AppRoutes, setupHandoffUrl } from '../../state/AppRoutes.ts'
import { setSetupJourney } from '../../state/setupJourney.ts'
import { useAction } from '../../state/useAction.ts'
import { startsPreparation } from '../startPreparationUrl.ts'
import { useSetupRefreshed } from '../useSetupRefreshed.ts'
import { useSetupSources } from '../useSetupSources.ts'
import { showHandoffProblem, useHandoffProblem } from './handoffProblem.tsx'

export type SetupPreparation = ReturnType<typeof useSetupPreparation>

/** The first review, from "Get started" to the first day. */
export function useSetupPreparation(journey: SetupJourney) {
  const navigate = useNavigate()
  const { search, state } = useLocation()
  const isAskedFor = startsPreparation(new URLSearchParams(search))
  // The address that brings them is replaced as soon as the review has begun.
  const [accountIds] = useState<string[] | undefined>(state?.selectedExternalAccountIds)
  const { run, running, pending, failure, setFailure } = useAction<
    'start' | 'restart' | 'leave' | 'open'
  >()
  // True from the first render on when the address asks for a start, before the effect below has
  // run. A failure ends it, so that the page can show what went wrong.
  const isStarting = pending.includes('start') || (isAskedFor && !failure)
  const { sources, failure: sourcesFailure } = useSetupSources()
  const results = useSetupRefreshed(isStarting ? null : 'setup-results', readResults)
  const { picture, tasks } = results.value ?? { picture: null, tasks: [] }
  const matchedTasks = matchTasks(journey, tasks)
  const { isOpening, setOpening, retryTasks } = useOpening(setFailure)

  const start = () =>
    run(
      'start',
      async () => {
        setSetupJourney(await BridgeClient.startSetupLearning(false, accountIds))
        navigate(AppRoutes.today, { replace: true })
      },
      stepErrorMessage,
    )
  // Keeps the start to one per mount, even where the effect runs twice, as in React's Strict Mode
  // during development. The effect event calls the latest start without making it a dependency.
  const hasBegun = useRef(false)
  const begin = useEffectEvent(start)
  useEffect(() => {
    if (!isAskedFor || hasBegun.current) return
    hasBegun.current = true
    void begin()
  }, [isAskedFor])

  return {
    isStarting,
    sources,
    picture,
    matchedTasks,
    isOpening,
    start,
    isBusy: running !== null,
    failure: failure ?? results.failure ?? sourcesFailure,
    /** Every task that was found for the first day is known. */
    hasAllTasks: matchedTasks.length === journey.taskPreparation.references.length,
    found: picture && isFound(journey, picture) ? withOwn(picture) : null,
    readAgain: results.refresh,
    async takeEdited(edited: WorkingPicture) {
      // Until the journey knows the new revision, it would seem as if nothing had been found.
      await BridgeClient.setupState().then(setSetupJourney, () => {})
      // An edit brings just the picture, so the tasks of this render are carried over. This also
      // happens when the journey could not be read; found then stays null until both revisions
      // agree.
      results.take({ picture: edited, tasks })
    },
    /** Goes on with what is left, after a failure. */
    restart: () =>
      run(
        'restart',
        async () => setSetupJourney(await BridgeClient.startSetupLearning()),
        stepErrorMessage,
      ),
    // The address is read from window after the request, not from this render, because it may have
    // changed in the meantime.
    leave: (target: string = AppRoutes.today) =>
      run(
        'leave',
        async () => {
          setSetupJourney(await BridgeClient.dismissSetup())
          // Going back to an address that starts the review would start it again.
          const isStart = startsPreparation(new URLSearchParams(window.location.search))
          navigate(target, { replace: isStart })
        },
        stepErrorMessage,
      ),
    openDay() {
      // A problem left from an earlier attempt has to go first, or useOpening would end the new
      // wait at once.
      showHandoffProblem(null)
      setOpening(true)
      void run(
        'open',
        async () => {
          const prepared = await BridgeClient.prepareSetupHandoff()
          const { handoff } = prepared
          // What the user sees must be what is handed over. If the screen shows revision 4 and the
          // handoff carries revision 5, this throws before the journey is stored or the page
          // changes.
          const references = matchedTasks.map(({ reference }) => reference)
          if (
            handoff?.revision !== picture?.revision ||
            !isSameJson(handoff?.taskReferences, references)
          ) {
            throw new Error(
              'Your finding changed. Review the current result before opening your day.',
            )
          }
          setSetupJourney(prepared)
          retryTasks()
          navigate(setupHandoffUrl(handoff!))
        },
        (error) => {
          // Ends the wait and reads the results again, so that the user can look at the current
          // ones before the next attempt.
          setOpening(false)
          results.refresh()
          return stepErrorMessage(error)
        },
      )
    },
  }
}

async function readResults(signal: AbortSignal) {
  const [picture, tasks, journey] = await Promise.all([
    BridgeClient.workingPicture(),
    BridgeClient.setupTasks(),
    BridgeClient.setupState(),
  ])
  // Read together, since a result counts only with the revision that the journey knows.
  if (!signal.aborted) setSetupJourney(journey)
  // The journey goes into the shared state instead of the answer; an aborted read must not
  // overwrite a newer one there. If one of the three reads fails, none of them counts.
  return { picture, tasks }
}

/**
 * A picture of revision 8 is not yet found while the journey still names revision 7, nor is one
 * without a usable priority.
 */
function isFound({ lifecycle, firstResult }: SetupJourney, picture: WorkingPicture) {
  return (
    lifecycle === 'ready' &&
    !picture.stale &&
    firstResult?.kind === 'working-picture' &&
    firstResult.revision === picture.revision &&
    usablePriorities(picture).length > 0
  )
}

/** Also what the user has stated: an edit saves the whole list, and would delete what it hides. */
function withOwn(picture: WorkingPicture): WorkingPicture {
  // The check with includes goes by identity, so a usable priority is recognised only if it is the
  // same object as in the picture.
  const usable = usablePriorities(picture)
  const isShown = (priority: WorkingPicture['priorities'][number]) =>
    priority.origin === 'user' || usable.includes(priority)
  return { ...picture, priorities: picture.priorities.filter(isShown) }
}

/**
 * Keeps the order of the references and drops those without a task. With three references and two
 * known tasks the answer has two entries, which is how hasAllTasks notices the gap.
 */
function matchTasks({ taskPreparation }: SetupJourney, tasks: readonly SetupTaskItem[]) {
  return taskPreparation.references.flatMap((reference) => {
    const task = tasks.find((each) => isSameJson(each.reference, reference))
    return task ? [task] : []
  })
}

/**
 * In milliseconds, so the wait lasts 15 seconds.
 */
const patience = 15_000

/** Today says when the day is open; until then the user is told if it never comes. */
function useOpening(tell: (failure: string) => void) {
  const [isOpening, setOpening] = useState(false)
  const snapshot = useTodayTasksSnapshot()
  const error = snapshot?.error ?? null
  const problem = useHandoffProblem()
  // A handoff problem ends the wait without a message, because its own notice has one; an error of
  // the snapshot is passed on. A tell that changed with each render would restart the timer each
  // time.
  useEffect(() => {
    if (!isOpening) return
    const end = (message?: string) => {
      setOpening(false)
      if (message) tell(message)
    }
    if (problem) return end()
    if (error) return end(error)
    const late =
      'Your saved day has not finished opening. Try opening it again; your progress is saved.'
    const timer = setTimeout(end, patience, late)
    return () => clearTimeout(timer)
  }, [isOpening, problem, error, tell])
  return { isOpening, setOpening, retryTasks: () => snapshot?.retry() }
}

/**
 * Counts a source from its selection on, unlike the check of the same name in the review controls,
 * which begins at the queue.
 */
export const isImporting = ({ status }: SetupSourceSelection) =>
  status === 'selected' || status === 'queued' || status === 'processing'
