import { deserialize, serialize } from 'node:v8'
import { Notices } from '../../shared/Notices.ts'
import type { ServicePort } from '../Desktop.ts'

/** Where the messages that one end posts arrive. */
export interface Receiver {
  /** A message that is not `copied` still belongs to its sender. */
  receive(message: unknown, ports: ServicePort[], copied: boolean): void
  end(): void
}

interface PortNotices {
  message: (message: unknown, ports: ServicePort[]) => void
  closed: () => void
}

/** One end of a private channel. Handed to another process, it stays behind as a relay. */
export class Port implements ServicePort, Receiver {
  #other: Receiver
  #successor: Receiver | null = null
  #notices = new Notices<PortNotices>()
  #waiting: ({ message: unknown; ports: ServicePort[] } | 'end')[] = []
  #started = false
  #closed = false

  constructor(other: Receiver) {
    this.#other = other
  }

  /** Two ends in this process, each receiving what the other posts. */
  static pair(): [Port, Port] {
    const first: Port = new Port({
      receive: (message, ports, copied) => second.receive(message, ports, copied),
      end: () => second.end(),
    })
    const second = new Port(first)
    return [first, second]
  }

  on<K extends keyof PortNotices>(notice: K, listener: PortNotices[K]) {
    return this.#notices.on(notice, listener)
  }

  post(message: unknown, ports: ServicePort[] = []) {
    if (this.#closed) closeAll(ports)
    else this.#other.receive(message, ports, false)
  }

  start() {
    if (this.#started) return
    this.#started = true
    for (const _ of this.#waiting) this.#tellNext()
  }

  close() {
    if (this.#closed) return
    this.#closed = true
    this.#other.end()
  }

  receive(message: unknown, ports: ServicePort[], copied: boolean) {
    if (this.#successor) return this.#successor.receive(message, ports, copied)
    // The copy that messages between processes get, so that both ways keep the same values.
    this.#waiting.push({ message: copied ? message : deserialize(serialize(message)), ports })
    if (this.#started) this.#tellNext()
  }

  end() {
    if (this.#successor) return this.#successor.end()
    this.#waiting.push('end')
    if (this.#started) this.#tellNext()
  }

  /** From now on `successor` gets what comes here. Answers who gets what the successor posts. */
  handOn(successor: Receiver): Receiver {
    if (this.#started || this.#successor) throw new Error('A port in use cannot be handed on.')
    this.#successor = successor
    for (const waiting of this.#waiting.splice(0)) {
      if (waiting === 'end') successor.end()
      else successor.receive(waiting.message, waiting.ports, true)
    }
    return this.#other
  }

  // A turn for each: a listener that throws must not take the following messages with it.
  #tellNext() {
    queueMicrotask(() => {
      const next = this.#waiting.shift()
      if (!next || this.#closed) return
      if (next !== 'end') return this.#notices.emit('message', next.message, next.ports)
      this.#closed = true
      this.#notices.emit('closed')
    })
  }
}

/** Ports that reach nobody any more: whoever holds their other ends is told. */
export function closeAll(ports: ServicePort[]) {
  for (const port of ports) port.close()
}
