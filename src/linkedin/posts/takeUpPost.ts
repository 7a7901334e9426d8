import type {
  ContentPulseAccount,
  PulsePost,
  PulseScan,
} from '../../shared/records/contentPulse.ts'
import { isLeftOut } from '../itemFailures.ts'
import { normalizeLinkedInUrl } from '../normalizeLinkedInUrl.ts'

/** Notes a post that a scan has found, and that its figures are still to be read. */
export function takeUpPost(review: ContentPulseAccount, scan: PulseScan, found: PulsePost) {
  const post = identifyPost(found, review.posts)
  const known = review.posts.find(({ id }) => id === post.id)
  if (known) Object.assign(known, post)
  else review.posts.push(post)
  if (scan.discovered.includes(post.id) || isLeftOut(review, stateOf(post))) return
  scan.discovered.push(post.id)
  scan.pending.push(post.id)
}

/** Names the state of a post in which its figures could not be read. */
export function stateOf({ id, publishedAt, publishedDate }: PulsePost) {
  return { item: id, revision: publishedAt ?? publishedDate ?? '' }
}

/** The same post must have the same id each time: LinkedIn shows it under several addresses. */
function identifyPost(found: PulsePost, known: PulsePost[]): PulsePost {
  const url = normalizeLinkedInUrl(found.url)
  const [, activity] = /(?:urn:li:activity:|activity-)(\d+)(?=[/-]|$)/.exec(url) ?? []
  const id = activity ? `urn:li:activity:${activity}` : url
  const same = known.find((post) => post.id === id)
  const { topic, context } = same ?? found
  return { ...found, id, url: same?.url ?? url, topic, context }
}
