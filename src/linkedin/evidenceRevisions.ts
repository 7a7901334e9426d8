import { sha256Hex } from '../shared/node/sha256Hex.ts'
import {
  type ContentPulseAccount,
  contentPulseAccountSchema,
} from '../shared/records/contentPulse.ts'
import {
  type LinkedInAccountReview,
  linkedInAccountReviewSchema,
} from '../shared/records/linkedIn.ts'
import type { RunProfile } from '../shared/records/runProfiles.ts'

/**
 * By these a run proves later that its results still stand. The records are parsed first, which
 * brings their fields into one order: another order would give another digest.
 */
const digest = (facts: unknown[]) => sha256Hex(JSON.stringify(facts))

export function runProfileRevision(profile: RunProfile) {
  const { providerId, connectionId, accountScope, modelId, reasoningOptionId } = profile
  return digest([
    providerId,
    connectionId ?? null,
    accountScope ?? null,
    modelId,
    reasoningOptionId,
  ])
}

/** Of what was read and judged; what the user does with it leaves it as it is. */
export function linkedInEvidenceRevision(review: LinkedInAccountReview) {
  const { account, lastCheckedAt, discoveryComplete, cursor, pending, threads } =
    linkedInAccountReviewSchema.parse(review)
  const judged = threads
    .map(({ evidence, revision, judgedRevision, judgment }) => ({
      evidence,
      revision,
      judgedRevision,
      judgment,
    }))
    .sort((a, b) => (a.evidence.url < b.evidence.url ? -1 : 1))
  return digest([account.profileUrl, lastCheckedAt, discoveryComplete, cursor, pending, judged])
}

/** Of the posts that the last complete scan covers. */
export function contentPulseEvidenceRevision(review: ContentPulseAccount) {
  const { account, lastCheckedAt, coverage, posts, observations, followers } =
    contentPulseAccountSchema.parse(review)
  const covered = new Set(coverage?.postIds)
  const observed = observations
    .filter(({ postId }) => covered.has(postId))
    .map(({ postId, operationId, observedAt, impressions, comments, reactions, reposts }) => ({
      postId,
      operationId,
      observedAt,
      impressions,
      comments,
      reactions,
      reposts,
    }))
  return digest([
    account.profileUrl,
    lastCheckedAt,
    coverage,
    posts.filter(({ id }) => covered.has(id)),
    observed,
    followers.at(-1) ?? null,
  ])
}
