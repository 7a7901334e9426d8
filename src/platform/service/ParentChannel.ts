import type { ServicePort } from '../Desktop.ts'
import { ProcessLink } from './ProcessLink.ts'

/** What a background process has to the main process from its start. */
interface ParentChannel {
  post(message: unknown, ports?: ServicePort[]): void
  /** Messages wait for the first listener. */
  on(notice: 'message', listener: (message: unknown, ports: ServicePort[]) => void): () => void
}

/** Called once, by the entry of a background process. The process ends with the main process. */
export function openParentChannel(): ParentChannel {
  const link = new ProcessLink('service', (envelope) => process.send?.(envelope))
  process.on('message', (envelope) => link.receive(envelope))
  process.on('disconnect', () => process.exit())
  // Ctrl+C in a terminal reaches every process; the main process still needs this one to close.
  process.on('SIGINT', () => {})
  return {
    post: (message, ports) => link.channel.post(message, ports),
    on: (notice, listener) => {
      const remove = link.channel.on(notice, listener)
      link.channel.start()
      return remove
    },
  }
}
