import { useCallback, useEffect, useRef, useState } from 'react'
import type { ObligationView } from '../../../../shared/records/tasks.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { describeBridgeError } from '../../shell/client/bridgeErrors.ts'
import { useAppStore } from '../../shell/state/AppStore.ts'

interface TaskChange {
  /** As the user has made it; null after a failure. */
  task: ObligationView | null
  isSending: boolean
  failure: TaskFailure | null
}

interface TaskFailure {
  action: 'complete' | 'restore' | 'dismiss'
  message: string
}

interface TaskPage {
  open: ObligationView[]
  completed: ObligationView[]
  refreshedAt: string
}

export type TaskChanges = ReturnType<typeof useTaskChanges>

const requests = {
  complete: BridgeClient.completeObligation,
  restore: BridgeClient.reopenObligation,
  dismiss: BridgeClient.dismissObligation,
}
const unchanged: TaskChange = { task: null, isSending: false, failure: null }

/**
 * What the user does to tasks, many side by side. It shows at once and lies over what was read, so that
 * no reading takes back a tick for a moment.
 * @param onSettled All changes are answered.
 */
export function useTaskChanges(onSettled: () => void) {
  const [changes, setChanges] = useState<ReadonlyMap<string, TaskChange>>(new Map())
  const sending = useRef(new Set<string>())
  const isShown = useRef(false)
  useEffect(() => {
    isShown.current = true
    return () => {
      isShown.current = false
    }
  }, [])

  const note = useCallback((taskId: string, change: Partial<TaskChange>) => {
    const next = { ...unchanged, ...change }
    setChanges((known) => new Map(known).set(taskId, next))
  }, [])

  const send = async (
    action: TaskFailure['action'],
    task: ObligationView,
    expected: ObligationView,
  ) => {
    const { obligationId: taskId, revision, text } = task
    if (sending.current.has(taskId)) return
    sending.current.add(taskId)
    note(taskId, { task: expected, isSending: true })
    try {
      const { obligation } = await requests[action](taskId, revision)
      note(taskId, { task: obligation })
    } catch (error) {
      const message = describeBridgeError(error, 'Task was not changed.')
      // No list has what was dismissed: without it, the row would look open again.
      note(taskId, { task: task.state === 'dismissed' ? task : null, failure: { action, message } })
      const { setError } = useAppStore.getState()
      if (!isShown.current) setError(`Could not ${action} “${text}”. ${message}`)
    }
    sending.current.delete(taskId)
    if (sending.current.size === 0) onSettled()
  }

  return {
    /** Completes an open task, and reopens one that is done. */
    change(task: ObligationView, localDate: string) {
      const isOpen = task.state === 'open'
      void send(isOpen ? 'complete' : 'restore', task, {
        ...task,
        state: isOpen ? 'done' : 'open',
        closedAt: isOpen ? new Date().toISOString() : null,
        closedOn: isOpen ? localDate : null,
        dismissedAt: null,
      })
    },
    dismiss(task: ObligationView) {
      const dismissedAt = new Date().toISOString()
      void send('dismiss', task, { ...task, state: 'dismissed', dismissedAt })
    },
    /** Shows a task that an answer brought, before the lists are read again. */
    keep: (task: ObligationView) => note(task.obligationId, { task }),
    isSending: (task: ObligationView) => changes.get(task.obligationId)?.isSending ?? false,
    failureOf: (task: ObligationView) => changes.get(task.obligationId)?.failure ?? null,
    /** As the changes have left them, those that were dismissed, too. */
    tasks: [...changes.values()].flatMap(({ task }) => task ?? []),
    /** What was read, with the changes that it doesn't know yet. */
    over<Page extends TaskPage>(page: Page): Page {
      const read = [...page.open, ...page.completed]
      const byId = new Map(read.map((task) => [task.obligationId, task]))
      const newer = new Map<string, ObligationView>()
      for (const [taskId, { task, isSending }] of changes) {
        const knownAt = byId.get(taskId)?.updatedAt ?? page.refreshedAt
        if (task && (isSending || Date.parse(task.updatedAt) > Date.parse(knownAt)))
          newer.set(taskId, task)
      }
      if (newer.size === 0) return page
      const added = [...newer.values()].filter(({ obligationId }) => !byId.has(obligationId))
      const all = [...added, ...read.map((task) => newer.get(task.obligationId) ?? task)]
      return {
        ...page,
        open: all.filter(({ state }) => state === 'open'),
        completed: all.filter(({ state }) => state === 'done'),
      }
    },
  }
}
