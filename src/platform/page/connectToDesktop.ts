import type { PageMessaging } from './PageMessaging.ts'
import type { PageNotices, PageQuestions, PageTasks } from './pageTasks.ts'
import { createPublisher } from './publish.ts'

/** The main process finds these by name in the world that it made for the layer. */
declare global {
  /** Sends one text to the main process. */
  var sendToDesktop: (text: string) => void
  /** Takes a message as JSON; a long one still has to load. */
  var receiveFromDesktop: (message: string | (() => Promise<Response>)) => Promise<void>
  var performForDesktop: (task: string, value: unknown) => unknown
  /** Gives the file that was asked about, so that the browser can tell its path. */
  var fileForDesktop: (id: number) => File | undefined
}

/** What goes from the page to the main process, as JSON. */
export type FromPage =
  | ['request', id: number, channel: string, values: unknown[]]
  | ['file', id: number]
  | ['question', id: number, name: keyof PageQuestions, value: unknown]
  | { [K in keyof PageNotices]: ['notice', name: K, value: PageNotices[K]] }[keyof PageNotices]

/** What comes from the main process. */
export type ToPage =
  | ['answer', id: number, value: unknown]
  | ['failure', id: number, message: string]
  | ['event', channel: string, payload: unknown]

export interface DesktopConnection {
  messaging: PageMessaging
  /** Tells the layer's other half what happened in the page. */
  notify<K extends keyof PageNotices>(name: K, value: PageNotices[K]): void
  ask: PageQuestions
  /** Does what the layer's other half asks for, and gives it the result. */
  onTask<K extends keyof PageTasks>(task: K, perform: PageTasks[K]): void
}

interface Pending {
  resolve: (value: never) => void
  reject: (error: Error) => void
  file?: File
}

export function connectToDesktop(): DesktopConnection {
  const pending = new Map<number, Pending>()
  const listeners = new Map<string, Set<(payload: unknown) => void>>()
  const tasks = new Map<string, (value: never) => unknown>()
  let lastId = 0

  const send = (message: FromPage) => globalThis.sendToDesktop(JSON.stringify(message))
  const wait = <T>(message: (id: number) => FromPage, file?: File) =>
    new Promise<T>((resolve, reject) => {
      const id = ++lastId
      pending.set(id, { resolve, reject, file })
      send(message(id))
    })
  const question =
    (name: keyof PageQuestions) =>
    <T>(value: unknown) =>
      wait<T>((id) => ['question', id, name, value])

  const receive = (message: ToPage) => {
    if (message[0] === 'event') {
      for (const listener of [...(listeners.get(message[1]) ?? [])]) {
        callSafely(listener, message[2])
      }
      return
    }
    const call = pending.get(message[1])
    pending.delete(message[1])
    if (message[0] === 'answer') call?.resolve(message[2] as never)
    else call?.reject(new Error(message[2]))
  }
  let received = Promise.resolve()
  globalThis.receiveFromDesktop = (message) => {
    const read = async () =>
      typeof message === 'string' ? JSON.parse(message) : (await message()).json()
    // With Escape, the user stops whatever loads, but this is still wanted.
    const complete = read().catch(read)
    // What comes while a long one loads waits: no change may overtake the list that it changes.
    received = received.then(async () => receive(await complete)).catch(reportError)
    return received
  }
  globalThis.performForDesktop = (task, value) => tasks.get(task)!(value as never)
  globalThis.fileForDesktop = (id) => pending.get(id)?.file

  return {
    messaging: {
      request: (channel, ...values) => wait((id) => ['request', id, channel, values]),
      listen(channel, listener) {
        const call = (payload: unknown) => listener(payload)
        const known = listeners.get(channel) ?? new Set()
        listeners.set(channel, known.add(call))
        return () => known.delete(call)
      },
      pathOfFile: (file) => wait<string>((id) => ['file', id], file),
      publish: createPublisher(),
    },
    ask: {
      allowMedia: question('allowMedia'),
      listFolder: question('listFolder'),
      createFolder: question('createFolder'),
      findTarget: question('findTarget'),
    },
    notify: (name, value) => send(['notice', name, value] as FromPage),
    onTask: (task, perform) => tasks.set(task, perform),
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
