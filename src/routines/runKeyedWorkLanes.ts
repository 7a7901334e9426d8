import { whileWanted } from '../shared/whileWanted.ts'

interface Lanes<Item> {
  items: readonly Item[]
  signal: AbortSignal
  /** Items with a key in common are never worked on at the same time. */
  keys(item: Item): readonly string[]
  /** Whether the second lane may take another item now. */
  allowExtra(): boolean
  /** Room for one item of the second lane; without it, that lane ends. */
  acquireExtra(): Promise<{ release(): void } | null>
  work(item: Item, signal: AbortSignal): Promise<void>
}

/**
 * Works through a list, with a second lane beside the first while there is room for it. After a
 * failure no further item begins, and none is still being worked on when the caller learns of it.
 */
export async function runKeyedWorkLanes<Item>(lanes: Lanes<Item>) {
  const queue = [...lanes.items]
  const busyKeys = new Set<string>()
  const failed = new AbortController()
  const signal = AbortSignal.any([lanes.signal, failed.signal])
  let besideTheFirst: Promise<unknown> = Promise.resolve()

  /** Works on the first item that shares no key with the one in progress; null when all do. */
  const workOnNext = () => {
    const next = queue.findIndex((item) => !lanes.keys(item).some((key) => busyKeys.has(key)))
    if (next === -1) return null
    const [item] = queue.splice(next, 1) as [Item]
    const keys = lanes.keys(item)
    for (const key of keys) busyKeys.add(key)
    return lanes.work(item, signal).finally(() => {
      for (const key of keys) busyKeys.delete(key)
    })
  }

  const runFirst = async () => {
    while (queue.length > 0) {
      signal.throwIfAborted()
      // With nothing free, the second lane works on an item that holds up all others.
      await (workOnNext() ?? whileWanted(besideTheFirst, signal))
    }
  }

  const runSecond = async () => {
    while (queue.length > 0) {
      signal.throwIfAborted()
      if (!lanes.allowExtra()) return
      const room = await lanes.acquireExtra()
      if (!room) return
      try {
        signal.throwIfAborted()
        const work = workOnNext()
        if (!work) return
        besideTheFirst = work.catch(() => {})
        await work
      } finally {
        room.release()
      }
    }
  }

  const outcomes = await Promise.allSettled(
    [runFirst, runSecond].map((run) =>
      run().catch((error) => {
        failed.abort(error)
        throw error
      }),
    ),
  )
  for (const outcome of outcomes) if (outcome.status === 'rejected') throw outcome.reason
}
