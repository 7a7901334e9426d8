const host = 'https://www.linkedin.com'

/** The pages that may be opened without having been seen in a conversation or among the posts. */
export const linkedInPages = {
  feed: `${host}/feed/`,
  messaging: `${host}/messaging/`,
  /** What LinkedIn thinks of programs that read its pages. */
  automation: `${host}/help/linkedin/answer/a1340567/automated-activity-on-linkedin?lang=en`,
}
