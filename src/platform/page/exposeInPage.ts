/*
 * Puts objects on `window` whose functions send each call through a message port and hand back
 * what returns. `start` numbers a call and sends it, `ask` waits for one reply, and `subscribe`
 * returns a function that ends the call. Replies are matched by number in `calls` and `functions`,
 * which share one counter.
 */
import type { PageCall, PageReply } from './publish.ts'

/**
 * The page's half of `publish`. The browser side sends this function's source text into the page's
 * own world, so it must use nothing outside itself.
 */
export function exposeInPage() {
  const { port1, port2 } = new MessageChannel()
  // Bound now: the page may replace these methods later, and would get hold of the port.
  const send: (call: PageCall) => void = port1.postMessage.bind(port1)
  // How to settle each call that still waits, by its number.
  const calls: Record<number, [(value: unknown) => void, (error: Error) => void]> = {}
  const functions: Record<number, (...values: unknown[]) => unknown> = {}
  let lastId = 0

  port1.onmessage = ({ data }: MessageEvent<PageReply>) => {
    // A passed function may be called many times and stays until `forget`; a result or failure
    // settles its call once.
    if (data.kind === 'function') {
      functions[data.id]?.(...data.values)
      return
    }
    const call = calls[data.id]
    delete calls[data.id]
    if (data.kind === 'result') call?.[0](data.value)
    else call?.[1](new Error(data.message))
  }

  const start = (name: string, given: unknown[]) => {
    const id = ++lastId
    const own: [number, number][] = []
    // A port cannot carry functions, so each leaves null in its place and its number beside. As
    // the first call, ('a', f) becomes call 1 with the values 'a' and null and the pair [1, 2]:
    // position 1, function 2.
    const values = given.map((value, index) => {
      if (typeof value !== 'function') return value
      functions[++lastId] = value as () => unknown
      own.push([index, lastId])
      return null
    })
    const forget = () => {
      for (const [, key] of own) delete functions[key]
    }
    send({ kind: 'call', id, name, values, functions: own })
    return { id, forget }
  }

  const subscribe =
    (name: string) =>
    (...values: unknown[]) => {
      const { id, forget } = start(name, values)
      return () => {
        // Events still on their way find no function after this and are dropped.
        forget()
        send({ kind: 'end', id })
      }
    }

  const ask =
    (name: string) =>
    (...values: unknown[]) =>
      new Promise((resolve, reject) => {
        const { id, forget } = start(name, values)
        calls[id] = [
          (value) => {
            forget()
            resolve(value)
          },
          (error) => {
            forget()
            reject(error)
          },
        ]
      })

  const publish = (event: Event) => {
    const [name, members] = JSON.parse((event as CustomEvent<string>).detail) as [string, string[]]
    const object: Record<string, unknown> = {}
    for (const member of members) {
      // `onChange` would subscribe, while `once` would be asked, since a capital must follow `on`.
      const whole = `${name}.${member}`
      object[member] = /^on[A-Z]/.test(member) ? subscribe(whole) : ask(whole)
    }
    Object.defineProperty(window, name, { value: Object.freeze(object), enumerable: true })
  }

  window.addEventListener('desktop-publish', publish)
  // Listeners run before `dispatchEvent` returns, so objects are published during this line: the
  // listener must be there before it and is gone after it.
  window.dispatchEvent(new MessageEvent('desktop-connect', { ports: [port2] }))
  window.removeEventListener('desktop-publish', publish)
}
