import type { PageMessaging } from './PageMessaging.ts'

type Member = (...values: never[]) => unknown

/** From the page's world; functions among the values are replaced by numbers. */
export type PageCall =
  | { kind: 'call'; id: number; name: string; values: unknown[]; functions: [number, number][] }
  | { kind: 'end'; id: number }

/** To the page's world. */
export type PageReply =
  | { kind: 'result'; id: number; value: unknown }
  | { kind: 'failure'; id: number; message: string }
  | { kind: 'function'; id: number; values: unknown[] }

/**
 * Shows objects to the page. `exposeInPage`, which runs in the page's world right after the bridge
 * script and before the page's own code, hands over one end of a message channel and learns in
 * the same turn what to show; so the page can neither see the meeting nor take the channel.
 */
export function createPublisher(): PageMessaging['publish'] {
  const published = new Map<string, Record<string, Member>>()
  let open = true

  window.addEventListener(
    'desktop-connect',
    (event) => {
      event.stopImmediatePropagation()
      open = false
      const port = (event as MessageEvent).ports[0]!
      const members = new Map<string, Member>()
      for (const [name, object] of published) {
        const names = Object.keys(object)
        for (const member of names) members.set(`${name}.${member}`, object[member]!)
        const detail = JSON.stringify([name, names])
        window.dispatchEvent(new CustomEvent('desktop-publish', { detail }))
      }
      serve(port, members)
    },
    { once: true, capture: true },
  )

  return (name, members) => {
    if (!open) throw new Error(`"${name}" comes too late: the page's own code is running.`)
    published.set(name, members)
  }
}

function serve(port: MessagePort, members: Map<string, Member>) {
  const endings = new Map<number, () => void>()
  const reply = (message: PageReply) => port.postMessage(message)

  port.onmessage = async ({ data }: MessageEvent<PageCall>) => {
    if (data.kind === 'end') {
      endings.get(data.id)?.()
      endings.delete(data.id)
      return
    }
    const values = [...data.values]
    for (const [index, id] of data.functions) {
      values[index] = (...given: unknown[]) => reply({ kind: 'function', id, values: given })
    }
    try {
      const result = members.get(data.name)!(...(values as never[]))
      if (typeof result === 'function') endings.set(data.id, result as () => void)
      else reply({ kind: 'result', id: data.id, value: await result })
    } catch (error) {
      const message = error instanceof Error ? error.message : String(error)
      reply({ kind: 'failure', id: data.id, message })
    }
  }
}
