import { useRef, useState } from 'react'
import { useAction } from './useAction.ts'

/**
 * A choice that is saved at once and shown before it holds. The user may choose anew while one is
 * saved; only the latest is saved next.
 */
export function useSavedChoice<Choice>(save: (choice: Choice) => Promise<unknown>) {
  const [chosen, setChosen] = useState<Choice | null>(null)
  const { run, failure } = useAction()
  const latest = useRef<Choice>(undefined)

  const choose = (choice: Choice) => {
    latest.current = choice
    setChosen(choice)
    return run('save', async () => {
      try {
        let saved: Choice
        do {
          saved = latest.current!
          await save(saved)
        } while (saved !== latest.current)
      } finally {
        setChosen(null)
      }
    })
  }
  return { chosen, choose, failure }
}
