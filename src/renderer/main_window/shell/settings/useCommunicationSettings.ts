import { useEffect, useState } from 'react'
import type {
  CommunicationSnapshot,
  CommunicationStyle,
} from '../../../../shared/records/communication.ts'
import { defaultCommunicationStyle } from '../../../../shared/records/defaultCommunicationStyle.ts'
import { BridgeClient } from '../client/BridgeClient.ts'
import { useAction } from '../state/useAction.ts'

export function useCommunicationSettings() {
  const [saved, setSaved] = useState<CommunicationSnapshot | null>(null)
  const [edit, setEdit] = useState<CommunicationStyle>(defaultCommunicationStyle)
  const [status, setStatus] = useState('')
  const { run, running, failure, setFailure } = useAction<'loading' | 'saving'>()

  const take = async (answer: Promise<CommunicationSnapshot>) => {
    setStatus('')
    const snapshot = await answer
    setSaved(snapshot)
    setEdit(snapshot.preferences)
  }

  const load = () => run('loading', () => take(BridgeClient.communicationSettings()))
  // biome-ignore lint/correctness/useExhaustiveDependencies: read once; the user asks for more.
  useEffect(() => void load(), [])

  const change = (preferences: CommunicationStyle) => {
    setEdit(preferences)
    setStatus('')
  }

  return {
    saved: saved?.preferences ?? null,
    edit,
    activity: saved || failure ? running : 'loading',
    status,
    error: failure,
    isDirty: saved !== null && !isSameStyle(saved.preferences, edit),
    load,
    change,
    save: () =>
      run('saving', async () => {
        if (!saved) return
        const change = { preferences: edit, expectedRevision: saved.revision }
        await take(BridgeClient.updateCommunicationSettings(change))
        setStatus('Saved. Applies to your next response and new briefings.')
      }),
    cancel: () => {
      if (saved) change(saved.preferences)
      setFailure(null)
    },
    reset: () => change(defaultCommunicationStyle),
  }
}

const isSameStyle = (one: CommunicationStyle, other: CommunicationStyle) =>
  Object.entries(one).every(([field, value]) => other[field as keyof CommunicationStyle] === value)
