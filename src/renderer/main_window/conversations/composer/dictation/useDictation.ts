import { useEffect, useState } from 'react'
import { Dictation } from './Dictation.ts'

/**
 * Dictation into one place.
 * @param place With another one, what was being said is given up.
 * @param onText Stays the same for as long as the component is there.
 */
export function useDictation(place: string, onText: (text: string) => void) {
  const [dictation] = useState(() => new Dictation(onText))
  const isBusy = dictation.use(({ phase }) => phase !== 'idle')

  // biome-ignore lint/correctness/useExhaustiveDependencies: leaving the place ends the dictation.
  useEffect(
    () => () => {
      dictation.cancel()
      dictation.clearError()
    },
    [dictation, place],
  )

  useEffect(() => {
    if (!isBusy) return
    const press = (event: KeyboardEvent) => {
      if (event.key !== 'Escape' || event.defaultPrevented) return
      event.preventDefault()
      dictation.cancel()
    }
    window.addEventListener('keydown', press)
    return () => window.removeEventListener('keydown', press)
  }, [dictation, isBusy])

  return { dictation, isBusy }
}
