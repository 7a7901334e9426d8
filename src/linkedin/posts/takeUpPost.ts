import type {
  ContentPulseAccount,
  PulsePost,
  PulseScan,
} from '../../shared/records/contentPulse.ts'
import { isLeftOut } from '../itemFailures.ts'
import { normalizeLinkedInUrl } from '../normalizeLinkedInUrl.ts'

/** Notes a post that a scan has found, and that its figures are still to be read. */
export function takeUpPost(review: ContentPulseAccount, scan: PulseScan, found: PulsePost) {
  const place = placeOf(found)
  let post = review.posts.find(({ id }) => id === place.id)
  if (!post) {
    post = { ...found, ...place }
    review.posts.push(post)
  }
  // LinkedIn tells the age of a post ever more roughly: the first date that was seen is the best.
  post.publishedDate ??= found.publishedDate
  post.publishedAt ??= found.publishedAt
  if (scan.discovered.includes(post.id) || isLeftOut(review, stateOf(post))) return
  scan.discovered.push(post.id)
  scan.pending.push(post.id)
}

/** Names the state of a post in which its figures could not be read. */
export function stateOf({ id, publishedAt, publishedDate }: PulsePost) {
  return { item: id, revision: publishedAt ?? publishedDate ?? '' }
}

/** The same post must have the same id each time: LinkedIn shows it under several addresses. */
function placeOf(post: PulsePost) {
  const url = normalizeLinkedInUrl(post.url)
  const [, activity] = /(?:urn:li:activity:|activity-)(\d+)(?=[/-]|$)/.exec(url) ?? []
  return { id: activity ? `urn:li:activity:${activity}` : url, url }
}
