/*
 * Turns content pulse records into the short texts and style keys that the interface shows. Values
 * that are missing or unknown get a fallback, such as a dash, 'Date unavailable' or 'neutral', so
 * callers can draw the result without checks of their own.
 */
import {
  ImpressionBands,
  type ImpressionComparison,
  type PulseMetric,
  type PulsePost,
  postLocalDate,
} from '../../../../shared/records/contentPulse.ts'
import type { LinkedInReadiness } from '../../../../shared/records/linkedIn.ts'
import { formatTime, type TimeForm } from '../../shell/helpers/formatTime.ts'

/** What LinkedIn itself showed; "≈" where that was shortened. */
export function formatPulseMetric(metric: PulseMetric) {
  if (!metric) return '—'
  return metric.approximate ? `≈ ${metric.display}` : metric.display
}

export function pulseDateText(
  post: Pick<PulsePost, 'publishedAt' | 'publishedDate'>,
  timeZone: string,
  form: TimeForm = 'date',
) {
  const date = postLocalDate(post, timeZone)
  return date ? formatTime(date, form) : 'Date unavailable'
}

const bases = {
  'age-matched': 'Compared at the same post age',
  'historical-total': 'Compared with historical post totals',
  custom: 'Custom impression thresholds',
}

export function comparisonBasisText({ basis, band }: Pick<ImpressionComparison, 'basis' | 'band'>) {
  // Without a basis there is no comparison to explain, so the band's own text stands in.
  return basis ? bases[basis] : band
}

/**
 * Matched to ImpressionBands by position, so both lists must keep the same order.
 */
const bandKeys = ['below', 'typical', 'above', 'well-above']

/** Names the colour of a band. */
export function pulseBandKey(band: string) {
  // An unknown band has the index -1, where the array holds undefined, and so becomes 'neutral'.
  return bandKeys[(ImpressionBands as readonly string[]).indexOf(band)] ?? 'neutral'
}

export function contentPulseActivityText({ activity, message }: LinkedInReadiness) {
  switch (activity) {
    case 'running':
      return message ?? 'Reviewing your LinkedIn content…'
    case 'network':
      return 'Waiting for Internet connection'
    case 'capacity':
      return 'Review queued · waiting for AI capacity'
    case 'paused':
      return 'Review queued · scheduling paused'
    default:
      return 'Content review queued'
  }
}

/** Only growth has a sign of its own. */
export function signedNumber(value: number) {
  // 5 becomes '+5', -5 keeps the minus that toLocaleString writes, and 0 stays '0'.
  return `${value > 0 ? '+' : ''}${value.toLocaleString()}`
}
