/*
 * Takes the handoff's token, revision and date from the address of Today, and acknowledges the
 * set-up over the bridge once that very day is on the screen. Each new task snapshot runs the
 * check again, so a result of false simply waits for the next one, while an error becomes a
 * problem with a retry. That problem is shared state: the preparation dialog shows it while the
 * journey is open, and this component does so otherwise.
 */
import { useEffect, useState } from 'react'
import { useNavigate, useSearchParams } from 'react-router'
import {
  isSetupJourneyOpen,
  type SetupHandoff,
} from '../../../../../shared/records/setupJourney.ts'
import {
  type TodayTasksSnapshot,
  useTodayTasksSnapshot,
} from '../../../today/tasks/todayTasksSnapshot.ts'
import { BridgeClient } from '../../client/BridgeClient.ts'
import { stepErrorMessage } from '../../client/bridgeErrors.ts'
import { AppRoutes } from '../../state/AppRoutes.ts'
import { setSetupJourney, useSetupJourney } from '../../state/setupJourney.ts'
import { HandoffProblemNotice, showHandoffProblem, useHandoffProblem } from './handoffProblem.tsx'

interface Props {
  /** Without such a panel, nobody would ever say that the tasks are there. */
  hasTasksPanel: boolean
}

/** Ends the set-up once Today shows the day that was handed over. */
export function SetupHandoffCheck({ hasTasksPanel }: Props) {
  const navigate = useNavigate()
  const [query] = useSearchParams()
  const token = query.get('setupHandoff')
  const revision = query.get('setupRevision')
  const localDate = query.get('setupDate')
  const snapshot = useTodayTasksSnapshot()
  // Only a dependency of the effect: raising it repeats the check with the same inputs.
  const [tries, setTries] = useState(0)
  const journey = useSetupJourney()
  const problem = useHandoffProblem()

  // biome-ignore lint/correctness/useExhaustiveDependencies: each try looks again.
  useEffect(() => {
    // Nothing was handed over, so a problem left from an earlier check goes too.
    if (!token) return showHandoffProblem(null)
    const stop = new AbortController()
    const { signal } = stop
    const isShown = (references: SetupHandoff['taskReferences']) =>
      !hasTasksPanel || showsTasks(snapshot, localDate, references)
    confirmDay({ token, revision, localDate, isShown, signal }).then(
      (isConfirmed) => {
        if (signal.aborted) return
        showHandoffProblem(null)
        if (isConfirmed) navigate(AppRoutes.today, { replace: true })
      },
      (error) => {
        // A newer check has taken over, or the component is gone; a late error must not overwrite
        // what is shown now.
        if (signal.aborted) return
        const retry = () => {
          showHandoffProblem(null)
          setTries((count) => count + 1)
        }
        showHandoffProblem({ message: stepErrorMessage(error), retry })
      },
    )
    return () => stop.abort()
  }, [token, revision, localDate, snapshot, hasTasksPanel, tries, navigate])
  // Clears the problem on unmounting only. The cleanup of the check above runs at each new
  // snapshot and would be too early for it.
  useEffect(() => () => showHandoffProblem(null), [])

  const isDialogOpen = journey && isSetupJourneyOpen(journey)
  return problem && !isDialogOpen ? <HandoffProblemNotice problem={problem} /> : null
}

interface Day {
  token: string
  revision: string | null
  localDate: string | null
  isShown: (references: SetupHandoff['taskReferences']) => boolean
  signal: AbortSignal
}

/** False while the day is not wholly on the screen. */
async function confirmDay({ token, revision, localDate, isShown, signal }: Day) {
  // Both are read afresh rather than from the store, since the saved state may have changed after
  // the address was made.
  const [picture, journey] = await Promise.all([
    BridgeClient.workingPicture(),
    BridgeClient.setupState(),
  ])
  // Already acknowledged, so the address can be left without a second acknowledgement.
  if (journey.lifecycle === 'completed') return true
  const isSame =
    journey.lifecycle === 'ready' &&
    journey.initialAnchor !== null &&
    picture !== null &&
    !picture.stale &&
    picture.priorities.length > 0 &&
    picture.revision === revision &&
    picture.localDate === localDate
  if (!isSame) throw new Error('Your saved finding changed. Review setup before opening your day.')
  // The last look before the lifecycle changes: an outdated check must not acknowledge anything.
  if (signal.aborted || !isShown(journey.handoff?.taskReferences ?? [])) return false
  setSetupJourney(await BridgeClient.acknowledgeSetup(token))
  return true
}

function showsTasks(
  snapshot: TodayTasksSnapshot | null,
  localDate: string | null,
  references: SetupHandoff['taskReferences'],
) {
  if (references.length === 0) return true
  // A missing snapshot ends here too, as undefined equals neither a date nor null. An error of
  // another day's snapshot is therefore not raised.
  if (snapshot?.localDate !== localDate) return false
  if (snapshot.error) throw new Error(snapshot.error)
  const { tasks, suggestions } = snapshot
  // A task must match in id and revision, so one still held at an older revision gives false; a
  // suggestion is compared by id alone.
  return references.every(({ kind, id, revision }) =>
    kind === 'task'
      ? tasks.some((task) => task.id === id && task.revision === revision)
      : suggestions.includes(id),
  )
}
