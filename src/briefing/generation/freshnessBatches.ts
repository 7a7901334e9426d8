import { chunksOf } from '../../shared/chunksOf.ts'
import type { BriefingSource } from '../../shared/records/briefing.ts'
import type { RunExternalAccount } from '../../shared/records/externalAccounts.ts'

/** A prepared meeting, for which newer mail may count. */
export interface FreshnessCandidate {
  meetingId: string
  title: string
  attendees: string[]
  /** Up to then its mail is known. */
  checkedAt: string
}

/** One look into one mailbox, small enough for one run. */
export interface FreshnessBatch {
  account: RunExternalAccount
  from: string
  through: string
  candidates: FreshnessCandidate[]
}

const hourMs = 3_600_000
const windowMs = 6 * hourMs
const mostMeetings = 3

export function mailFreshnessBatches(
  candidates: readonly FreshnessCandidate[],
  accounts: readonly RunExternalAccount[],
  through: string,
) {
  const groups = chunksOf(candidates, mostMeetings)
  return accounts.flatMap((account) =>
    groups.flatMap((group) => batchesOf({ account, candidates: group, through }, windowMs)),
  )
}

/** What a run could not finish, in pieces of one meeting and one hour. */
export function splitFreshnessBatch({ account, candidates, through }: FreshnessBatch) {
  return candidates.flatMap((candidate) =>
    batchesOf({ account, candidates: [candidate], through }, hourMs),
  )
}

function batchesOf(
  { account, candidates, through }: Omit<FreshnessBatch, 'from'>,
  length: number,
): FreshnessBatch[] {
  const end = Date.parse(through)
  const times = candidates.map(({ checkedAt }) => Date.parse(checkedAt))
  const batches: FreshnessBatch[] = []
  for (let from = Math.min(...times); from < end; from += length) {
    const until = Math.min(from + length, end)
    batches.push({
      account,
      from: new Date(from).toISOString(),
      through: new Date(until).toISOString(),
      candidates: candidates
        .filter(({ checkedAt }) => Date.parse(checkedAt) < until)
        .map((candidate) => ({
          ...candidate,
          checkedAt: new Date(Math.max(from, Date.parse(candidate.checkedAt))).toISOString(),
        })),
    })
  }
  return batches
}

const mostSources = 100
const mostCharacters = 52_000

/** As much of the new mail as a prompt has room for, and how much is left out. */
export function boundedMailSources(sources: readonly BriefingSource[]) {
  const unique = [...new Map(sources.map((source) => [JSON.stringify(source), source])).values()]
  let left = mostCharacters
  const kept = unique.filter(({ opaqueReference, text }, index) => {
    const length = opaqueReference.length + text.length + 4
    if (index >= mostSources || length > left) return false
    left -= length
    return true
  })
  return { sources: kept, omitted: unique.length - kept.length }
}
