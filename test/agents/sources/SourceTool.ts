import type { World } from '../World.ts'

/** A tool of a connected source, as the provider offers it to its models. */
export interface SourceTool {
  /** Names of its arguments. */
  takes: string[]
  changes?: true
  /** Only some accounts have it. */
  isRare?: true
  call(input: Input, context: { world: World; tool: string; address?: string }): unknown
}

// biome-ignore lint/suspicious/noExplicitAny: a model may give anything, and each tool knows its own.
export type Input = Record<string, any>

/** What a source answers in place of a result. */
export class SourceError extends Error {
  readonly status: number
  readonly headers: Record<string, string>

  constructor(status: number, message: string, retryAfter?: number) {
    super(`${message} (status ${status})`)
    this.status = status
    this.headers = retryAfter ? { 'retry-after': String(retryAfter) } : {}
  }
}

export function notFound() {
  return new SourceError(404, 'Requested entity was not found.')
}

/** One page of a list, with a token for the next that fits only the same question. */
export function pageOf<Item>(
  items: Item[],
  size: number,
  token: string | undefined,
  question: string,
) {
  const [asked, offset] = token ? JSON.parse(fromToken(token)) : [question, 0]
  if (asked !== question) throw new SourceError(400, 'Invalid pageToken')
  const end = offset + size
  const next = end < items.length ? toToken(JSON.stringify([question, end])) : undefined
  return { items: items.slice(offset, end), next }
}

const toToken = (text: string) => Buffer.from(text).toString('base64url')

function fromToken(token: string) {
  const text = Buffer.from(token, 'base64url').toString()
  if (!text.startsWith('[')) throw new SourceError(400, 'Invalid pageToken')
  return text
}

/** Who has connected an app of ChatGPT. */
export const getProfile: SourceTool = {
  takes: [],
  call: (_, { address }) => ({ email: address }),
}
