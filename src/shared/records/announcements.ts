import * as z from 'zod'
import { makerHosts } from '../makerHosts.ts'
import { utcDateTimeSchema } from './scalars.ts'

export const announcementActionSchema = z.strictObject({
  label: z.enum(['View details', 'View release notes', 'Download update']),
  url: z
    .url({ protocol: /^https$/, abort: true })
    .max(2048)
    .refine(leadsToMaker),
})
export type AnnouncementAction = z.infer<typeof announcementActionSchema>

const announcementSchema = z.strictObject({
  id: z.uuid(),
  title: z.string().max(160),
  body: z.string().max(4000),
  importance: z.enum(['normal', 'important']),
  startsAt: utcDateTimeSchema,
  /** The announcement is shown only before this moment. */
  expiresAt: utcDateTimeSchema,
  action: announcementActionSchema.nullable(),
  read: z.boolean(),
  dismissed: z.boolean(),
})
export type Announcement = z.infer<typeof announcementSchema>

const announcementsSchema = z.array(announcementSchema).max(100)

/** What the service answers. */
export const announcementFeedSchema = z.strictObject({
  checkedAt: utcDateTimeSchema,
  items: announcementsSchema,
})
export type AnnouncementFeed = z.infer<typeof announcementFeedSchema>

/** What the window is shown. */
export const announcementFeedStateSchema = z.strictObject({
  /**
   * `signed-out`: the service is not set up, so it is never asked. `offline`: the last refresh
   * failed, but an earlier feed is held.
   */
  availability: z.enum(['signed-out', 'checking', 'available', 'offline', 'unavailable']),
  checkedAt: utcDateTimeSchema.nullable(),
  items: announcementsSchema,
  /** Acknowledgements that the service has not yet received. */
  pendingCount: z.int().min(0).max(100),
})
export type AnnouncementFeedState = z.infer<typeof announcementFeedStateSchema>

/** What is kept between two starts. */
export const announcementCacheSchema = z.strictObject({
  /** The application version that the feed was fetched for: it is of no use to another one. */
  version: z.string().max(64),
  feed: announcementFeedSchema.nullable(),
  /** Acknowledgements to deliver, at most one for each announcement. */
  pending: z.array(z.strictObject({ id: z.uuid(), action: z.enum(['read', 'dismiss']) })).max(100),
})
export type AnnouncementCache = z.infer<typeof announcementCacheSchema>

function leadsToMaker(text: string) {
  const { host, username, password } = new URL(text)
  return makerHosts.includes(host) && !username && !password
}
