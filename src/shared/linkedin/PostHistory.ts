import { localDateOfInstant } from '../records/calendar.ts'
import {
  type ContentPulseAccount,
  latestPostObservation,
  type PulseObservation,
  type PulsePost,
  postLocalDate,
} from '../records/contentPulse.ts'

const dayMs = 24 * 60 * 60_000

/** A local date as a number of days, so that two can be subtracted. */
export const dayNumber = (date: string) => Date.parse(date) / dayMs
export const dateOfDay = (day: number) => new Date(day * dayMs).toISOString().slice(0, 10)

/**
 * The posts of an account and what was observed of each, by the user's local days. Made once for
 * many comparisons: after a year there are thousands of observations, and time zones are slow.
 */
export class PostHistory {
  readonly posts: { post: PulsePost; publishedDay: number | null }[]
  #timeZone: string
  #observations = new Map<string, PulseObservation[]>()
  #days = new Map<string, number>()

  constructor({ posts, observations }: ContentPulseAccount, timeZone: string) {
    this.#timeZone = timeZone
    this.posts = posts.map((post) => ({ post, publishedDay: this.publishedDay(post) }))
    for (const observation of observations) {
      const known = this.#observations.get(observation.postId)
      if (known) known.push(observation)
      else this.#observations.set(observation.postId, [observation])
    }
  }

  /** Null when nobody knows when the post was published. */
  publishedDay(post: PulsePost) {
    const date = postLocalDate(post, this.#timeZone)
    return date === null ? null : dayNumber(date)
  }

  dayOf(instant: string) {
    const known = this.#days.get(instant)
    if (known !== undefined) return known
    const day = dayNumber(localDateOfInstant(instant, this.#timeZone))
    this.#days.set(instant, day)
    return day
  }

  /** The last observation of a post up to an instant, or the last one on a certain day. */
  latest(postId: string, through: string, day?: number) {
    const all = this.#observations.get(postId) ?? []
    const observations =
      day === undefined ? all : all.filter(({ observedAt }) => this.dayOf(observedAt) === day)
    return latestPostObservation({ observations }, postId, through)
  }
}
