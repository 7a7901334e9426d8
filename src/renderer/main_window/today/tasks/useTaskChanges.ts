import { useCallback, useEffect, useRef, useState } from 'react'
import type { ObligationView } from '../../../../shared/records/tasks.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { describeBridgeError } from '../../shell/client/bridgeErrors.ts'
import { useAppStore } from '../../shell/state/AppStore.ts'

interface TaskChange {
  /** As the user has made it; null after a failure. */
  task: ObligationView | null
  isSending: boolean
  /** Why completing or reopening failed. */
  failure: string | null
  /** Why dismissing failed. */
  dismissFailure: string | null
}

interface TaskPage {
  open: ObligationView[]
  completed: ObligationView[]
  refreshedAt: string
}

export type TaskChanges = ReturnType<typeof useTaskChanges>

const unchanged: TaskChange = {
  task: null,
  isSending: false,
  failure: null,
  dismissFailure: null,
}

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
    expected: ObligationView,
    request: () => Promise<{ obligation: ObligationView }>,
    describe: (error: unknown) => Partial<TaskChange>,
  ) => {
    const taskId = expected.obligationId
    if (sending.current.has(taskId)) return
    sending.current.add(taskId)
    note(taskId, { task: expected, isSending: true })
    try {
      const { obligation } = await request()
      note(taskId, { task: obligation })
    } catch (error) {
      const failure = describe(error)
      note(taskId, failure)
      const text = failure.failure ?? failure.dismissFailure
      if (!isShown.current && text) useAppStore.getState().setError(text)
    }
    sending.current.delete(taskId)
    if (sending.current.size === 0) onSettled()
  }

  return {
    /** Completes an open task, and reopens one that is done. */
    change(task: ObligationView, localDate: string) {
      const { obligationId, revision, text } = task
      const isOpen = task.state === 'open'
      const expected: ObligationView = {
        ...task,
        state: isOpen ? 'done' : 'open',
        closedAt: isOpen ? new Date().toISOString() : null,
        closedOn: isOpen ? localDate : null,
        dismissedAt: null,
      }
      const request = isOpen ? BridgeClient.completeObligation : BridgeClient.reopenObligation
      void send(
        expected,
        () => request(obligationId, revision),
        (error) => ({
          failure: `Could not ${isOpen ? 'complete' : 'restore'} “${text}”. ${describeBridgeError(error)}`,
        }),
      )
    },
    dismiss(task: ObligationView) {
      const { obligationId, revision } = task
      const dismissedAt = new Date().toISOString()
      void send(
        { ...task, state: 'dismissed', dismissedAt },
        () => BridgeClient.dismissObligation(obligationId, revision),
        (error) => ({ dismissFailure: describeBridgeError(error, 'Task was not changed.') }),
      )
    },
    /** Shows a task that an answer brought, before the lists are read again. */
    keep: (task: ObligationView) => note(task.obligationId, { task }),
    isSending: (task: ObligationView) => changes.get(task.obligationId)?.isSending ?? false,
    dismissFailure: (task: ObligationView) =>
      changes.get(task.obligationId)?.dismissFailure ?? null,
    forgetFailures: () => setChanges((known) => new Map([...known].filter(([, { task }]) => task))),
    failures: [...changes].flatMap(([taskId, { failure }]) =>
      failure ? [{ taskId, failure }] : [],
    ),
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
