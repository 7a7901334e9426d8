/*
 * Writes the history of one account as CSV: a row for each observation of a post, then one for
 * each reading of the followers. Both kinds share the columns of one header and leave empty what
 * belongs to the other.
 */
import type { ContentPulseAccount } from '../../shared/records/contentPulse.ts'

type Cell = string | number | boolean | null | undefined

/**
 * Cells are matched to these names by position alone, so a new column must go into both row
 * functions at the same place.
 */
const header = [
  'kind',
  'account',
  'post_id',
  'permalink',
  'published_date',
  'published_at',
  'observed_at',
  'impressions',
  'impressions_approximate',
  'comments',
  'reactions',
  'reposts',
  'followers',
  'followers_approximate',
  'reported_change',
  'reported_period',
  'topic',
  'band',
  'previous_band',
]

/** All that was ever observed, as a table for spreadsheets. */
export function exportPosts(review: ContentPulseAccount | undefined) {
  // Without a review only the header is written.
  const rows = review ? [...postRows(review), ...followerRows(review)] : []
  return [header, ...rows].map((cells) => cells.map(csvCell).join(',')).join('\r\n')
}

function postRows({ account, posts, observations }: ContentPulseAccount) {
  const byId = new Map(posts.map((post) => [post.id, post]))
  return observations.map((observation): Cell[] => {
    const { postId, observedAt, impressions, comments, reactions, reposts } = observation
    // An observation whose post isn't stored still gets its row, with the post's own cells empty.
    const post = byId.get(postId)
    return [
      'post',
      account.profileUrl,
      postId,
      post?.url,
      post?.publishedDate,
      post?.publishedAt,
      observedAt,
      impressions?.display,
      impressions?.approximate,
      comments?.display,
      reactions?.display,
      reposts?.display,
      '',
      '',
      '',
      '',
      post?.topic,
      observation.band,
      observation.previousBand,
    ]
  })
}

function followerRows({ account, followers: observed }: ContentPulseAccount) {
  return observed.map(({ observedAt, followers, reportedChange }): Cell[] => [
    'followers',
    account.profileUrl,
    '',
    '',
    '',
    '',
    observedAt,
    '',
    '',
    '',
    '',
    '',
    followers?.display,
    followers?.approximate,
    reportedChange?.value,
    reportedChange?.period,
    '',
    '',
    '',
  ])
}

/** Spreadsheets would take a text that begins with one of these signs for a formula, and run it. */
export function csvCell(value: Cell) {
  // Only null and undefined become empty; false and 0 are kept.
  const text = String(value ?? '')
  // Numbers are tested as text too: -12 becomes '-12.
  const safe = /^[=+@\-\t\r]/.test(text) ? `'${text}` : text
  return `"${safe.replaceAll('"', '""')}"`
}
