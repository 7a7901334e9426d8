import * as z from 'zod'
import { asMap } from '../../shared/asMap.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import { parseJson } from '../../shared/parseJson.ts'
import { hexDigestSchema, offsetDateTimeSchema } from '../../shared/records/scalars.ts'
import { firstText } from '../threads/extractMailBody.ts'
import { parseMailAddresses } from '../threads/parseMailAddresses.ts'

const addressPredicateSchema = z.object({
  field: z.enum(['from', 'to']),
  /** Only such as a search can't take for anything else. */
  address: z
    .string()
    .max(254)
    .regex(/^[a-z0-9._%+-]+@[a-z0-9.-]+$/i),
  exclude: z.boolean(),
})

const discoveryJobSchema = z.object({
  /** In days since 1970. */
  first: z.int(),
  /** The day after the last one. */
  end: z.int(),
  predicates: z.array(addressPredicateSchema).max(16),
  /** Of the next page. */
  token: z.string().max(8192).nullable(),
  /** Digests of all pages so far: a token that comes again leads nowhere. */
  tokens: z.array(hexDigestSchema).max(256),
})
type GmailDiscoveryJob = z.infer<typeof discoveryJobSchema>

const discoverySchema = z.object({
  /** Of the mailbox and the time for which it was made. */
  scope: z.string(),
  through: offsetDateTimeSchema,
  /** The first one comes next. */
  jobs: z.array(discoveryJobSchema).min(1).max(1024),
})

/**
 * The parts into which a full mailbox is divided, since the connector may give one page of a search and
 * no way to the next: by days, and within a day by who has written to whom.
 */
export type GmailDiscoveryState = z.infer<typeof discoverySchema>

/** The mailbox and the time that are searched. */
interface DiscoveryWindow {
  accountIdentity: string
  since: string
  through?: string
}

const prefix = 'tav-gmail-discovery-1:'
const longestState = 1_000_000
const dayMs = 86_400_000
export const gmailPageSize = 50

export function isGmailDiscovery(cursor: string | null) {
  return cursor?.startsWith(prefix) ?? false
}

export function newGmailDiscovery(window: DiscoveryWindow): GmailDiscoveryState {
  const through = window.through ?? new Date().toISOString()
  const [first, end] = [dayOf(window.since) - 1, dayOf(through) + 1]
  const job = { first, end, predicates: [], token: null, tokens: [] }
  return { scope: scopeOf(window), through, jobs: [job] }
}

export function serializeGmailDiscovery(state: GmailDiscoveryState) {
  return state.jobs.length > 0 ? `${prefix}${JSON.stringify(state)}` : null
}

/** Nothing when the cursor is another one, or was made for another mailbox or time. */
export function parseGmailDiscoveryState(cursor: string | null, window: DiscoveryWindow) {
  if (!cursor || !isGmailDiscovery(cursor) || cursor.length > longestState) return
  const { data: state } = discoverySchema.safeParse(parseJson(cursor.slice(prefix.length)))
  if (!state || state.scope !== scopeOf(window)) return
  if (window.through && window.through !== state.through) return
  if (Date.parse(state.through) > Date.now() + dayMs) return
  const [earliest, latest] = [dayOf(window.since) - 1, dayOf(state.through) + 1]
  const isWithin = ({ first, end }: GmailDiscoveryJob) =>
    first >= earliest && end <= latest && end > first
  return state.jobs.every(isWithin) ? state : undefined
}

/** Searches the first part. */
export function gmailPartitionQuery({ jobs: [job] }: GmailDiscoveryState) {
  if (!job) return ''
  const predicates = job.predicates.map(
    ({ exclude, field, address }) => ` ${exclude ? '-' : ''}${field}:${address}`,
  )
  const days = gmailDays(job.first * dayMs, job.end * dayMs)
  return `${days} -in:draft -in:trash -in:spam${predicates.join('')}`
}

/** Gmail's connector knows days only, and takes seconds for no mail at all. */
export function gmailDays(from: number, until: number) {
  const day = (time: number) => new Date(time).toISOString().slice(0, 10).replaceAll('-', '/')
  return `after:${day(from)} before:${day(until)}`
}

export interface GmailSearchPage {
  count: number
  /** How many there are at least. */
  estimate: number
  token: string | null
  /** By which the page's mail can be told apart. */
  predicates: z.infer<typeof addressPredicateSchema>[]
}

export function parseGmailSearchPage(answer: unknown): GmailSearchPage | undefined {
  const { threads, nextPageToken, resultCountEstimate } = asMap(answer) ?? {}
  if (!Array.isArray(threads)) return
  const found = threads.map(asMap)
  if (!found.every((thread) => firstText(thread?.id))) return
  const predicates = found.flatMap((thread) => {
    const messages: unknown[] = Array.isArray(thread?.messages) ? thread.messages : []
    return messages
      .map(asMap)
      .flatMap((message) => [
        ...predicatesOf('from', message?.sender ?? message?.from),
        ...predicatesOf('to', message?.toRecipients),
      ])
  })
  const count = threads.length
  const estimate = typeof resultCountEstimate === 'number' ? resultCountEstimate : count
  return { count, estimate, token: firstText(nextPageToken) ?? null, predicates }
}

/** Whether mail may be missing to which no other page leads. */
export function gmailPageNeedsSplit({ token, count, estimate }: GmailSearchPage) {
  return token === null && (count >= gmailPageSize || estimate > count)
}

/**
 * Takes in a page of the first part. False when mail is missing that nothing tells apart, as when one
 * machine has written hundreds of times a day: the search goes on without it, for it would otherwise
 * never come to what is new.
 */
export function advanceGmailDiscovery(state: GmailDiscoveryState, page: GmailSearchPage) {
  const [job, ...others] = state.jobs
  if (!job) return true
  const { token } = page
  const digest = token && sha256Hex(token)
  // A token that comes again leads back to where it came from.
  if (digest && !job.tokens.includes(digest) && job.tokens.length < 256) {
    state.jobs = [{ ...job, token, tokens: [...job.tokens, digest] }, ...others]
    return true
  }
  const isWhole = !token && !gmailPageNeedsSplit(page)
  const parts = isWhole || state.jobs.length >= 1024 ? [] : splitJob(job, page)
  state.jobs = [...parts, ...others]
  return isWhole || parts.length > 0
}

function splitJob(job: GmailDiscoveryJob, { predicates }: GmailSearchPage) {
  const fresh = { ...job, token: null, tokens: [] }
  const days = job.end - job.first
  if (days > 1) {
    const middle = job.first + Math.floor(days / 2)
    return [
      { ...fresh, end: middle },
      { ...fresh, first: middle },
    ]
  }
  const isUsed = ({ field, address }: (typeof predicates)[number]) =>
    job.predicates.some((used) => used.field === field && used.address === address)
  const predicate = predicates.find((candidate) => !isUsed(candidate))
  if (!predicate || job.predicates.length >= 16) return []
  return [false, true].map((exclude) => ({
    ...fresh,
    predicates: [...job.predicates, { ...predicate, exclude }],
  }))
}

function predicatesOf(field: 'from' | 'to', people: unknown) {
  return parseMailAddresses(people).flatMap(({ address }) => {
    const predicate = { field, address: address.toLowerCase(), exclude: false }
    return addressPredicateSchema.safeParse(predicate).data ?? []
  })
}

function scopeOf({ accountIdentity, since, through = undefined }: DiscoveryWindow) {
  return sha256Hex(JSON.stringify([accountIdentity, since, through ?? null]))
}

function dayOf(time: string) {
  return Math.floor(Date.parse(time) / dayMs)
}
