/*
 * Loads the saved communication style, holds the user's changes to it and saves them against the
 * revision they began from. The style on show is the unsaved one if there is one, then the saved
 * one, then the default. Unsaved changes live in component state, which renders them, and in a map
 * outside the component, which outlives it; the two must be set and cleared together.
 */
import { useEffect, useState } from 'react'
import type {
  CommunicationSnapshot,
  CommunicationStyle,
} from '../../../../shared/records/communication.ts'
import { defaultCommunicationStyle } from '../../../../shared/records/defaultCommunicationStyle.ts'
import { BridgeClient } from '../client/BridgeClient.ts'
import { useAppStore } from '../state/AppStore.ts'
import { useAction } from '../state/useAction.ts'

/** By workspace, for as long as the window is open: a look at another page must not cost the text. */
const unsavedStyles = new Map<string | null, Unsaved>()

interface Unsaved {
  preferences: CommunicationStyle
  /** What was saved when the change began: what came later must not be overwritten unseen. */
  revision: string | undefined
}

export function useCommunicationSettings() {
  const [saved, setSaved] = useState<CommunicationSnapshot | null>(null)
  const workspacePath = useAppStore((state) => state.workspacePath)
  const [unsaved, setUnsaved] = useState(() => unsavedStyles.get(workspacePath))
  const edit = unsaved?.preferences ?? saved?.preferences ?? defaultCommunicationStyle
  const [status, setStatus] = useState('')
  const { run, running, failure, setFailure } = useAction<'loading' | 'saving'>()

  const load = () =>
    run('loading', async () => setSaved(await BridgeClient.communicationSettings()))
  // biome-ignore lint/correctness/useExhaustiveDependencies: read once; the user asks for more.
  useEffect(() => void load(), [])

  const change = (preferences: CommunicationStyle) => {
    // The first change notes the saved revision and later ones keep it, even when a newer snapshot
    // has been loaded since. It is undefined if nothing was loaded yet, and a later change or the
    // save then fills it in.
    const revision = unsaved?.revision ?? saved?.revision
    unsavedStyles.set(workspacePath, { preferences, revision })
    setUnsaved({ preferences, revision })
    setStatus('')
  }
  const forgetChanges = () => {
    unsavedStyles.delete(workspacePath)
    setUnsaved(undefined)
    setStatus('')
  }

  return {
    saved: saved?.preferences ?? null,
    edit,
    activity: saved || failure ? running : 'loading',
    status,
    error: failure,
    isDirty: saved !== null && !isSameStyle(saved.preferences, edit),
    reload: () => {
      // What could not even be compared yet stays.
      if (saved) forgetChanges()
      return load()
    },
    change,
    save: () =>
      run('saving', async () => {
        // Without a snapshot there is no revision to save against, so nothing is sent.
        if (!saved) return
        const expectedRevision = unsaved?.revision ?? saved.revision
        const change = { preferences: edit, expectedRevision }
        // If this request fails, the lines below don't run, and the changes stay for another
        // attempt.
        setSaved(await BridgeClient.updateCommunicationSettings(change))
        forgetChanges()
        // Must come after forgetChanges, which empties the status.
        setStatus('Saved. Applies to your next response and new briefings.')
      }),
    cancel: () => {
      forgetChanges()
      setFailure(null)
    },
    // An ordinary change: the default is stored only when the user saves.
    reset: () => change(defaultCommunicationStyle),
  }
}

/**
 * Goes by the fields of `one`; a field that only `other` has makes no difference.
 */
export const isSameStyle = (one: CommunicationStyle, other: CommunicationStyle) =>
  Object.entries(one).every(([field, value]) => other[field as keyof CommunicationStyle] === value)
