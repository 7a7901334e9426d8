/*
 * Sends the requests for announcements, usage events and feedback as JSON, and checks each answer
 * that carries data against a schema. The public methods choose the path and the fields; `#post`
 * adds the credential, a time limit and a size limit, and turns failures of the exchange into
 * `ServiceError`. Schemas are applied to what `#post` returns, outside its error handling. No
 * state is kept between calls except the address, which is checked once at construction.
 */
import * as z from 'zod'
import { ServiceError, serviceErrorCodeSchema } from '../../shared/errors/ServiceError.ts'
import {
  type AnnouncementCache,
  announcementFeedSchema,
} from '../../shared/records/announcements.ts'
import type { FeedbackReceipt } from '../../shared/records/feedback.ts'
import { utcDateTimeSchema } from '../../shared/records/scalars.ts'
import type { UsageEvent } from '../../shared/records/usageReports.ts'
import type { FeedbackOutboxItem } from './ServiceStateStore.ts'

interface Installation {
  installationId: string
  appVersion: string
}

const errorAnswerSchema = z.object({
  error: z.object({ code: serviceErrorCodeSchema, retryAfter: z.number().optional() }),
})
const eventsAnswerSchema = z.object({ acknowledgedIds: z.array(z.uuid()).max(100) })
const feedbackAnswerSchema = z.object({
  id: z.uuid(),
  status: z.string(),
  submittedAt: utcDateTimeSchema,
})

/**
 * An answer of exactly this many bytes is still read; one byte more is refused.
 */
const answerBytes = 2_097_152

/** The only way to the maker's online service. Every failure of the service is a `ServiceError`. */
export class AccountServiceClient {
  #address: string | null

  /** Without an address the service counts as unavailable, and nothing is sent anywhere. */
  constructor(address: string | null) {
    if (address !== null && !isMakerAddress(address)) {
      throw new Error('The account service requires HTTPS.')
    }
    this.#address = address
  }

  async announcements(token: string, { installationId, appVersion }: Installation) {
    // Built field by field, so that nothing else in the object passed in, such as a token, ends up
    // in the body.
    const body = { installationId, appVersion }
    return announcementFeedSchema.parse(await this.#post('announcements/query', token, body))
  }

  async acknowledgeAnnouncement(
    token: string,
    { installationId, appVersion }: Installation,
    { id, action }: AnnouncementCache['pending'][number],
  ) {
    await this.#post('announcements/acknowledge', token, { installationId, appVersion, id, action })
  }

  /** The ids of the events that the service has taken. */
  async events(token: string, installationId: string, events: UsageEvent[]) {
    const answer = await this.#post('events', token, { installationId, events })
    return eventsAnswerSchema.parse(answer).acknowledgedIds
  }

  async feedback(token: string, item: FeedbackOutboxItem): Promise<FeedbackReceipt> {
    // The account, the receipt and the failure of the item are left out: they are local
    // bookkeeping. The id is that of the stored item, so a repeated attempt carries the same one.
    const { draft, id, installationId, appVersion, platform, diagnostic, attachments } = item
    const answer = await this.#post('feedback', token, {
      ...draft,
      id,
      installationId,
      appVersion,
      platform,
      ...(diagnostic && { diagnostic }),
      ...(attachments.length > 0 && { attachments }),
    })
    const receipt = feedbackAnswerSchema.parse(answer)
    return { ...receipt, reference: `TAV-${receipt.id}` }
  }

  async #post(path: string, token: string, body: unknown): Promise<unknown> {
    if (this.#address === null) throw new ServiceError('service-unavailable')
    const limit = new AbortController()
    // Not AbortSignal.timeout: that may be garbage-collected while an answer is read, and never end it.
    const timer = setTimeout(
      () => limit.abort(),
      path.startsWith('announcements/') ? 5_000 : 20_000,
    )
    try {
      const response = await fetch(new URL(`/api/v1/${path}`, this.#address), {
        method: 'POST',
        headers: { 'content-type': 'application/json', authorization: `Bearer ${token}` },
        body: JSON.stringify(body),
        // The credential is for this service only.
        redirect: 'error',
        signal: limit.signal,
      })
      // `await` matters here: without it a broken or oversized body would escape the `catch`, and
      // the timer would be cleared before the body is read.
      if (response.ok) return await readBoundedJson(response)
      // An error page that is not JSON becomes null, which fails the schema just as an unknown
      // code does; both end as `service-unavailable`.
      const answer = errorAnswerSchema.safeParse(await readBoundedJson(response).catch(() => null))
      const { code, retryAfter } = answer.data?.error ?? { code: 'service-unavailable' }
      throw new ServiceError(code, retryAfter)
    } catch (error) {
      // The refusal thrown above keeps its code; network errors, the time limit, redirects and
      // unreadable bodies are wrapped.
      if (error instanceof ServiceError) throw error
      throw new ServiceError('service-unavailable', undefined, { cause: error })
    } finally {
      clearTimeout(timer)
    }
  }
}

/** Encrypted, or on this computer. */
export function isMakerAddress(address: string) {
  // `new URL` throws on text that does not parse, so this has to come first.
  if (!URL.canParse(address)) return false
  const { protocol, hostname } = new URL(address)
  // The pattern covers the whole host name, so `localhost.example` does not pass over plain HTTP.
  return (
    protocol === 'https:' || (protocol === 'http:' && /^(127\.0\.0\.1|localhost)$/.test(hostname))
  )
}

async function readBoundedJson(response: Response): Promise<unknown> {
  const chunks: Uint8Array[] = []
  let bytes = 0
  // Leaving the loop also cancels the rest of the answer.
  for await (const chunk of response.body ?? []) {
    // Counted before the chunk is kept, so no more than the limit is ever collected.
    bytes += chunk.length
    if (bytes > answerBytes) throw new Error('The answer of the account service is too large.')
    chunks.push(chunk)
  }
  // Decoded in one go, since a character may be split between two chunks. An empty body fails
  // here, as it is not JSON.
  return JSON.parse(Buffer.concat(chunks).toString())
}
