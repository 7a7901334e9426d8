import { closeAll, Port, type Receiver } from './Port.ts'

type Envelope =
  | { to: number; message: unknown; ports: number[] }
  /** The other end of this port was closed. */
  | { to: number; ended: true }

const parentChannel = 0

/**
 * One side of the pipe between the main process and a service. Node.js cannot hand a port to
 * another process, so every port travels over this one pipe under a number.
 */
export class ProcessLink {
  /** The channel that both sides have from the start. */
  readonly channel: Port
  #send: (envelope: Envelope) => void
  #receivers = new Map<number, Receiver>()
  #nextNumber: number
  #ended = false

  constructor(side: 'main' | 'service', send: (envelope: unknown) => void) {
    this.#send = send
    // Each side numbers the ports that it hands over: one takes the odd numbers, one the even.
    this.#nextNumber = side === 'main' ? 2 : 1
    this.channel = this.#openPort(parentChannel)
  }

  receive(envelope: unknown) {
    const { to, ...content } = envelope as Envelope
    const receiver = this.#receivers.get(to)
    if ('message' in content) {
      // A port handed over must exist even if nobody takes this message any more.
      const ports = content.ports.map((number) => this.#openPort(number))
      if (receiver) receiver.receive(content.message, ports, true)
      else closeAll(ports)
    } else {
      this.#receivers.delete(to)
      receiver?.end()
    }
  }

  /** The other process is gone, and with it the other end of every port. */
  end() {
    const receivers = [...this.#receivers.values()]
    this.#receivers.clear()
    this.#ended = true
    this.#send = () => {}
    for (const receiver of receivers) receiver.end()
  }

  #openPort(number: number) {
    const port = new Port(this.#farEnd(number))
    this.#receivers.set(number, port)
    return port
  }

  #farEnd(number: number): Receiver {
    return {
      receive: (message, ports) => {
        if (this.#ended) return closeAll(ports)
        const numbers = ports.map(() => this.#takeNumber())
        this.#send({ to: number, message, ports: numbers })
        // Only now: what already waits in a port must not arrive before the port itself.
        ports.forEach((port, index) => {
          this.#handOver(port as Port, numbers[index]!)
        })
      },
      end: () => {
        this.#receivers.delete(number)
        this.#send({ to: number, ended: true })
      },
    }
  }

  #handOver(port: Port, number: number) {
    this.#receivers.set(number, port.handOn(this.#farEnd(number)))
  }

  #takeNumber() {
    const number = this.#nextNumber
    this.#nextNumber += 2
    return number
  }
}
