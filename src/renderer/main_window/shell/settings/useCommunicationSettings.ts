import { useEffect, useState } from 'react'
import type {
  CommunicationSnapshot,
  CommunicationStyle,
} from '../../../../shared/records/communication.ts'
import { defaultCommunicationStyle } from '../../../../shared/records/defaultCommunicationStyle.ts'
import { BridgeClient } from '../client/BridgeClient.ts'
import { describeBridgeError } from '../client/bridgeErrors.ts'

export function useCommunicationSettings() {
  const [saved, setSaved] = useState<CommunicationSnapshot | null>(null)
  const [edit, setEdit] = useState<CommunicationStyle>(defaultCommunicationStyle)
  const [activity, setActivity] = useState<'loading' | 'saving' | null>('loading')
  const [status, setStatus] = useState('')
  const [error, setError] = useState<string | null>(null)

  const take = async (answer: Promise<CommunicationSnapshot>, statusAfter: string) => {
    setError(null)
    setStatus('')
    try {
      const snapshot = await answer
      setSaved(snapshot)
      setEdit(snapshot.preferences)
      setStatus(statusAfter)
    } catch (failure) {
      setError(describeBridgeError(failure))
    } finally {
      setActivity(null)
    }
  }

  const load = () => {
    setActivity('loading')
    return take(BridgeClient.communicationSettings(), '')
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: read once; the user asks for more.
  useEffect(() => void load(), [])

  const change = (preferences: CommunicationStyle) => {
    setEdit(preferences)
    setStatus('')
  }

  return {
    saved: saved?.preferences ?? null,
    edit,
    activity,
    status,
    error,
    isDirty: saved !== null && !isSameStyle(saved.preferences, edit),
    load,
    change,
    save: () => {
      if (!saved) return
      setActivity('saving')
      return take(
        BridgeClient.updateCommunicationSettings({
          preferences: edit,
          expectedRevision: saved.revision,
        }),
        'Saved. Applies to your next response and new briefings.',
      )
    },
    cancel: () => {
      if (saved) change(saved.preferences)
      setError(null)
    },
    reset: () => change(defaultCommunicationStyle),
  }
}

const isSameStyle = (one: CommunicationStyle, other: CommunicationStyle) =>
  Object.entries(one).every(([field, value]) => other[field as keyof CommunicationStyle] === value)
