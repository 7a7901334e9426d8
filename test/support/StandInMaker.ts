import { createServer, type IncomingMessage, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { json } from 'node:stream/consumers'
import type { Announcement } from '../../src/shared/records/announcements.ts'

interface ServiceRequest {
  /** Behind the common beginning of all paths. */
  path: string
  authorization: string | undefined
  // biome-ignore lint/suspicious/noExplicitAny: a test knows what it sent.
  body: any
}

interface ServiceAnswer {
  status?: number
  headers?: Record<string, string>
  /** A text is sent as it stands, anything else as JSON. */
  body: unknown
}

type Answer = (request: ServiceRequest) => ServiceAnswer | Promise<ServiceAnswer>

/** The maker's service as far as the application sees it, on a port of this computer. */
export class StandInMaker {
  readonly requests: ServiceRequest[] = []
  announcements: Announcement[] = []
  /** Takes everything until a test says otherwise. */
  answer: Answer = (request) => this.accept(request)
  #server: Server

  private constructor(server: Server) {
    this.#server = server
  }

  static async start() {
    const server = createServer()
    const service = new StandInMaker(server)
    server.on('request', async (message, response) => {
      const request = await readRequest(message)
      service.requests.push(request)
      const { status = 200, headers, body } = await service.answer(request)
      response
        .writeHead(status, headers)
        .end(typeof body === 'string' ? body : JSON.stringify(body))
    })
    await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
    return service
  }

  get address() {
    return `http://127.0.0.1:${(this.#server.address() as AddressInfo).port}`
  }

  accept({ path, body }: ServiceRequest): ServiceAnswer {
    const now = new Date().toISOString()
    if (path === 'events') {
      return { body: { acknowledgedIds: body.events.map(({ id }: { id: string }) => id) } }
    }
    if (path === 'feedback') return { body: { id: body.id, status: 'received', submittedAt: now } }
    if (path === 'announcements/acknowledge') {
      this.announcements = this.announcements.map((item) =>
        item.id === body.id
          ? { ...item, read: true, dismissed: item.dismissed || body.action === 'dismiss' }
          : item,
      )
    }
    if (path === 'announcements/query') {
      return { body: { checkedAt: now, items: this.announcements } }
    }
    return { body: {} }
  }

  /** What was asked since the last call, in order. */
  takeRequests(path?: string) {
    return this.requests.splice(0).filter((request) => !path || request.path === path)
  }

  async close() {
    this.#server.closeAllConnections()
    await new Promise((resolve) => this.#server.close(resolve))
  }
}

/** An answer that refuses the call. */
export function refusal(status: number, code: string, retryAfter?: number): ServiceAnswer {
  return { status, body: { error: { code, retryAfter } } }
}

async function readRequest(message: IncomingMessage): Promise<ServiceRequest> {
  const { url = '', headers } = message
  return {
    path: url.replace(/^\/api\/v1\//, ''),
    authorization: headers.authorization,
    body: await json(message),
  }
}
