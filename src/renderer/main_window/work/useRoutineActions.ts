/*
 * Runs, retries and switches routines, and tells the views what is under way or has failed. Runs
 * and switches are tracked by separate actions, so a start doesn't show as a switch being saved.
 * What a request returns is written into the shared overview by amend first, and a refresh
 * follows.
 */
import { useState } from 'react'
import type { RoutineOccurrence } from '../../../shared/records/routineOccurrence.ts'
import type { RoutineId, RoutinePreference } from '../../../shared/records/routines.ts'
import { BridgeClient } from '../shell/client/BridgeClient.ts'
import { isAlreadyRecoveredConflict } from '../shell/client/bridgeErrors.ts'
import { useAction } from '../shell/state/useAction.ts'
import type { SharedRoutineOverview } from '../shell/state/useRoutineOverview.ts'

export type RoutineActions = ReturnType<typeof useRoutineActions>

interface Switching {
  routineId: RoutineId
  enabled: boolean
}

/** What the user asks of routines, from whichever view. */
export function useRoutineActions(
  { amend, refresh }: SharedRoutineOverview,
  onStarted: (occurrenceId: string) => void,
) {
  const runs = useAction<RoutineId>()
  const switches = useAction<RoutineId>()
  // The action knows only which routine is being switched, and this adds the wanted value. It
  // isn't cleared afterwards, so it is handed out only while the action runs.
  const [switching, setSwitching] = useState<Switching | null>(null)

  /** Shows a new run before the next reading does. */
  const show = (run: RoutineOccurrence) => {
    amend((overview) => {
      // A run that is already listed is taken out first, or it would appear twice.
      const others = overview.active.filter(({ occurrenceId }) => occurrenceId !== run.occurrenceId)
      return { ...overview, active: [...others, run] }
    })
    refresh()
    onStarted(run.occurrenceId)
  }

  /** Shows what was saved before the next reading does. */
  const showPreference = (saved: RoutinePreference) => {
    amend((overview) => ({
      ...overview,
      preferences: overview.preferences.map((preference) =>
        preference.routineId === saved.routineId ? saved : preference,
      ),
    }))
    // Follows the amendment, which touches only the preference: what else depends on it, such as
    // the next run, comes with the new reading.
    refresh()
  }

  return {
    /** The routine whose run is being asked for. */
    starting: runs.running,
    /** The switch that is being saved, as the user wants it. */
    switching: switches.running && switching,
    failure: runs.failure ?? switches.failure,
    // Both must be cleared, as a failure of the switches would otherwise show once that of the
    // runs is gone.
    forgetFailure() {
      runs.setFailure(null)
      switches.setFailure(null)
    },

    runNow: (routineId: RoutineId) =>
      runs.run(routineId, async () => show(await BridgeClient.runRoutineNow(routineId))),
    // A run can cover several routines but is tracked under its first, so only that one shows as
    // starting. The list must not be empty.
    retry: ({ occurrenceId, routineIds }: RoutineOccurrence, stepId?: string) =>
      runs.run(routineIds[0]!, async () => {
        try {
          show(await BridgeClient.retryRoutine(occurrenceId, stepId))
        } catch (error) {
          // When the work has already been recovered, the user needs the present state and no
          // error message. Any other error is thrown on to the action.
          if (!isAlreadyRecoveredConflict(error)) throw error
          refresh()
        }
      }),
    setEnabled(routineId: RoutineId, enabled: boolean) {
      // Set before the request, so that the switch shows the wanted value at once. If saving
      // fails, the stored value shows again when the action ends.
      setSwitching({ routineId, enabled })
      return switches.run(routineId, async () =>
        showPreference(await BridgeClient.updateRoutinePreference({ routineId, enabled })),
      )
    },
    showPreference,
  }
}
