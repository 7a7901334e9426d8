import type { ServicePort } from '../Desktop.ts'

/** What a background process has to the main process from its start. */
export interface ParentChannel {
  post(message: unknown, ports?: ServicePort[]): void
  on(notice: 'message', listener: (message: unknown, ports: ServicePort[]) => void): () => void
}
