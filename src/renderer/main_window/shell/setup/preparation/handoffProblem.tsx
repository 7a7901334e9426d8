import { useNavigate } from 'react-router'
import { create } from 'zustand'
import { Button } from '../../elements/Button.tsx'
import { Notice } from '../../elements/Notice.tsx'
import { AppRoutes } from '../../state/AppRoutes.ts'

interface HandoffProblem {
  message: string
  retry: () => void
}

/**
 * Why Today can't confirm the day that was handed over. It knows, but the dialog of the set-up lies over
 * it, and shows it there.
 */
const useProblem = create<{ problem: HandoffProblem | null }>()(() => ({ problem: null }))

export const useHandoffProblem = () => useProblem(({ problem }) => problem)
export const showHandoffProblem = (problem: HandoffProblem | null) =>
  useProblem.setState({ problem })

export function HandoffProblemNotice({ problem }: { problem: HandoffProblem }) {
  const navigate = useNavigate()
  return (
    <Notice
      tone="danger"
      action={
        <>
          <Button small onClick={() => navigate(AppRoutes.setup)}>
            Review setup
          </Button>
          <Button small onClick={problem.retry}>
            Try again
          </Button>
        </>
      }
    >
      {problem.message}
    </Notice>
  )
}
