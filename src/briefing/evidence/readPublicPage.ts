import { once } from 'node:events'
import type { IncomingMessage } from 'node:http'
import { type Agent, get } from 'node:https'
import { RequestFilteringHttpsAgent } from 'request-filtering-agent'
import { timeLimit } from '../../shared/timeLimit.ts'

/** The text of a public web page; null when there is none. Fails only when its signal is aborted. */
export type ReadPage = (url: string, signal?: AbortSignal) => Promise<string | null>

const longestMs = 12_000
const mostBytes = 2_000_000
const mostRedirects = 5

/**
 * Looks at a page that a model names, which may be whatever a stranger's mail has told it: anything
 * but a public address, such as the router or a server of the company, is refused once its name is
 * resolved, and so is whatever a page leads to.
 */
export const readPublicPage: ReadPage = (url, signal) =>
  readPage(url, { signal, agent: new RequestFilteringHttpsAgent() })

interface Options {
  signal: AbortSignal | undefined
  agent: Agent
}

export async function readPage(url: string, { signal, agent }: Options) {
  const timeout = timeLimit(longestMs)
  const stop = signal ? AbortSignal.any([signal, timeout]) : timeout
  try {
    const response = await follow(new URL(url), { signal: stop, agent })
    return response && (await readStart(response))
  } catch {
    // What can't be looked at proves nothing, for whatever reason.
    return null
  } finally {
    agent.destroy()
  }
}

async function follow(url: URL, options: Options) {
  let address = url
  for (let redirects = 0; redirects <= mostRedirects; redirects++) {
    if (address.protocol !== 'https:' || address.username || address.password) return null
    const response = await request(address, options)
    const { statusCode = 0, headers } = response
    if (statusCode >= 200 && statusCode < 300) return response
    response.destroy()
    if (statusCode < 300 || statusCode >= 400 || !headers.location) return null
    address = new URL(headers.location, address)
  }
  return null
}

async function request(url: URL, { signal, agent }: Options): Promise<IncomingMessage> {
  const headers = { 'user-agent': 'Tavrin/0.1 briefing verifier' }
  const [response] = await once(get(url, { agent, signal, headers }), 'response')
  return response
}

/** Leaving the loop early closes the connection. */
async function readStart(response: IncomingMessage) {
  const decoder = new TextDecoder()
  let text = ''
  let left = mostBytes
  for await (const chunk of response) {
    text += decoder.decode(chunk.subarray(0, left), { stream: true })
    left -= chunk.length
    if (left <= 0) break
  }
  return text
}
