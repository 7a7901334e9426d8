/*
 * Keeps the saved AI profiles beside the user's edited copy, and saves that copy either plainly or
 * by way of the provider switch question. While `edited` is null the draft is simply what is
 * saved. `save` lets `requestSave` decide first: if a question is shown, saving waits for the
 * user's answer, otherwise `saveOnly` runs at once. A switch of the whole workspace comes in as an
 * event, which replaces the saved state and drops the edits.
 */
import { use, useEffect, useState } from 'react'
import {
  type AiProfiles,
  sameAiProfileSelection,
} from '../../../../../shared/records/aiProfiles.ts'
import type { RunProfile } from '../../../../../shared/records/runProfiles.ts'
import { BridgeClient } from '../../client/BridgeClient.ts'
import { useAppStore } from '../../state/AppStore.ts'
import { useAction } from '../../state/useAction.ts'
import { useRefreshed } from '../../state/useRefreshed.ts'
import { RuntimeConnectionContext } from '../connection/RuntimeConnectionContext.ts'
import { profileUpdate, selectionOf } from '../profileUpdate.ts'
import { saveAiDefaults } from '../saveAiDefaults.ts'
import { ProviderSwitchContext } from '../switch/ProviderSwitchContext.ts'

/** Which AI the workspace's work uses: what is saved, what the user makes of it, and how it is saved. */
export function useAiSettings() {
  const { requestSave } = use(ProviderSwitchContext)
  const { changed } = use(RuntimeConnectionContext)
  const {
    value: saved,
    failure: readFailure,
    refresh,
    take,
  } = useRefreshed('ai-profiles', BridgeClient.workspaceAiDefaults)
  const [edited, setEdited] = useState<AiProfiles | null>(null)
  const { run, running, failure, setFailure } = useAction<'save'>()
  const [isSaved, setSaved] = useState(false)
  const draft = edited ?? saved
  // Compares the requests that would be sent, not the profiles themselves. A difference that no
  // request carries doesn't count, and an edit that is taken back makes the draft clean again.
  const isDirty = Boolean(saved && edited) && textOf(saved!) !== textOf(edited!)

  useEffect(
    () =>
      BridgeClient.onWorkspaceProviderChanged(({ workspaceId, state }) => {
        // An event for another workspace must not replace the settings of the open one. The store
        // is read when the event comes, so the subscription needn't be renewed when the workspace
        // changes.
        if (workspaceId !== useAppStore.getState().manifest?.workspaceId) return
        take(state)
        setEdited(null)
      }),
    [take],
  )

  async function saveOnly(profiles: AiProfiles) {
    const { state, failedRoutineIds } = await saveAiDefaults(profiles)
    // Taken even when some routines failed, because the default is saved by then.
    take(state)
    // Its provider is the selected one from now on.
    changed(state.defaultProfile.providerId)
    setSaved(failedRoutineIds.length === 0)
    if (failedRoutineIds.length === 0) return setEdited(null)
    const isLeft = ({ routineId }: Routine) => failedRoutineIds.includes(routineId)
    // The failed routines keep what the user wanted, laid over the returned state, so that saving
    // again can send them. If A was saved and B failed, A comes from `state` and B from
    // `profiles`.
    const wanted = profiles.routines.filter(isLeft)
    setEdited({
      ...state,
      routines: state.routines.map(
        (routine) => wanted.find(({ routineId }) => routineId === routine.routineId) ?? routine,
      ),
    })
    const titles = state.routines.filter(isLeft).map(({ title }) => title)
    setFailure(`Saved the default. Couldn’t update ${titles.join(', ')}. Save again to finish.`)
  }
  // The plain save and the one started from the question both go through here, so they share the
  // busy state and the failure text.
  const saving = (work: () => Promise<void>) =>
    run('save', work, () => 'AI settings could not be saved. Try again.')

  return {
    saved,
    draft,
    isDirty,
    isSaving: running !== null,
    isSaved,
    failure: failure ?? (saved ? null : readFailure && 'AI settings could not load. Try again.'),
    refresh,
    edit(change: Partial<AiProfiles>) {
      // Before the first load there is nothing to merge a change into.
      if (!draft) return
      setSaved(false)
      setEdited({ ...draft, ...change })
    },
    /** Asks first whether a new default should hold for all work. */
    save() {
      if (!saved || !draft || !isDirty) return
      setSaved(false)
      void saving(async () => {
        const { defaultProfile } = draft
        // An unchanged default never asks, even when overrides were edited. True means that the
        // question is now open and holds the callback that saves; saving below as well would act
        // before the user has answered.
        const isAsked =
          !sameAiProfileSelection(saved.defaultProfile, defaultProfile) &&
          (await requestSave(selectionOf(defaultProfile), overridesDiffer(draft), () =>
            saving(() => saveOnly(draft)),
          ))
        if (!isAsked) await saveOnly(draft)
      })
    },
  }
}

type Routine = AiProfiles['routines'][number]

/** All overrides that are set. */
export const overridesOf = ({ conversationOverride, backgroundOverride, routines }: AiProfiles) =>
  [conversationOverride, backgroundOverride, ...routines.map(({ profile }) => profile)].filter(
    (profile): profile is RunProfile => profile !== null,
  )

/**
 * An override equal to the default doesn't count, since replacing it would change nothing.
 */
const overridesDiffer = (profiles: AiProfiles) =>
  overridesOf(profiles).some((profile) => !sameAiProfileSelection(profile, profiles.defaultProfile))

const textOf = (profiles: AiProfiles) => JSON.stringify(profileUpdate(profiles))
