import { useState } from 'react'

/** A value to edit. It starts anew when the saved one changes, not when only its object does. */
export function useDraft<T>(saved: T) {
  const signature = JSON.stringify(saved)
  const [draft, setDraft] = useState({ signature, value: saved })
  const current = draft.signature === signature ? draft.value : saved
  return [current, (value: T) => setDraft({ signature, value })] as const
}
