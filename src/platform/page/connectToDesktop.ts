import type { PageMessaging } from './PageMessaging.ts'
import { createPublisher } from './publish.ts'

/** The browser side finds these two by name in the world that it made for the layer. */
declare global {
  /** Sends one text to the main process. */
  var sendToDesktop: (text: string) => void
  /** Called by the main process. */
  var receiveFromDesktop: (message: ToPage) => void
}

/** What goes from the page to the main process, as JSON. */
export type FromPage =
  | ['request', id: number, channel: string, values: unknown[]]
  | ['notice', name: string, value: unknown]

/** What comes from the main process. */
export type ToPage =
  | ['answer', id: number, value: unknown]
  | ['failure', id: number, message: string]
  | ['event', channel: string, payload: unknown]
  | ['task', name: string, value: unknown]

export interface DesktopConnection {
  messaging: PageMessaging
  /** Tells the layer's other half what happened in the page. */
  notify(name: string, value?: unknown): void
  /** Does what the layer's other half asks for. */
  onTask(name: string, perform: (value: never) => void): void
}

interface Pending {
  resolve: (value: unknown) => void
  reject: (error: Error) => void
}

export function connectToDesktop(): DesktopConnection {
  const pending = new Map<number, Pending>()
  const listeners = new Map<string, Set<(payload: unknown) => void>>()
  const tasks = new Map<string, (value: never) => void>()
  let lastId = 0

  const send = (message: FromPage) => globalThis.sendToDesktop(JSON.stringify(message))

  globalThis.receiveFromDesktop = (message) => {
    if (message[0] === 'event') {
      for (const listener of [...(listeners.get(message[1]) ?? [])])
        callSafely(listener, message[2])
    } else if (message[0] === 'task') {
      tasks.get(message[1])?.(message[2] as never)
    } else {
      const call = pending.get(message[1])
      pending.delete(message[1])
      if (message[0] === 'answer') call?.resolve(message[2])
      else call?.reject(new Error(message[2]))
    }
  }

  return {
    messaging: {
      request(channel, ...values) {
        return new Promise((resolve, reject) => {
          const id = ++lastId
          pending.set(id, { resolve, reject })
          send(['request', id, channel, values])
        })
      },
      listen(channel, listener) {
        const call = (payload: unknown) => listener(payload)
        const known = listeners.get(channel) ?? new Set()
        listeners.set(channel, known.add(call))
        return () => known.delete(call)
      },
      async pathOfFile(_file) {
        return ''
      },
      publish: createPublisher(),
    },
    notify: (name, value) => send(['notice', name, value]),
    onTask: (name, perform) => tasks.set(name, perform),
  }
}

// One listener's failure must not keep the event from the others.
function callSafely(listener: (payload: unknown) => void, payload: unknown) {
  try {
    listener(payload)
  } catch (error) {
    reportError(error)
  }
}
