import { useEffect } from 'react'
import { useRefreshed } from '../../shell/state/useRefreshed.ts'
import { useDashboardDate } from '../session/DashboardDate.tsx'
import { onTaskChanges } from './onTaskChanges.ts'

/** Lists of tasks, which are read again when a task or the day has changed. */
export function useTaskReading<Value>(name: string | null, read: () => Promise<Value>) {
  const { context } = useDashboardDate()
  // A burst of changes costs one reading.
  const reading = useRefreshed(name, read, { stateIntervalMs: 1000, revision: context?.localDate })
  const { changed } = reading
  useEffect(() => onTaskChanges(changed), [changed])
  return reading
}
