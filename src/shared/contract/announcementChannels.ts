/*
 * Defines the channels for reading the announcements, marking them and following their links.
 */
import * as z from 'zod'
import { announcementFeedStateSchema } from '../records/announcements.ts'
import { event, request, strictlyNothing } from './channel.ts'

/**
 * Reading, refreshing and acknowledging all answer with the whole feed state, so the caller can
 * replace what it holds. The events carry no data: after 'announcements.changed' a listener has to
 * ask for the state itself.
 */
export const announcementChannels = {
  'announcements.get': request(strictlyNothing, announcementFeedStateSchema),
  /** Asks the maker's service again. */
  'announcements.refresh': request(strictlyNothing, announcementFeedStateSchema),
  'announcements.acknowledge': request(
    z.strictObject({ id: z.uuid(), action: z.enum(['read', 'dismiss']) }),
    announcementFeedStateSchema,
  ),
  /** Opens the announcement's link in the browser. */
  'announcements.action': request(
    z.strictObject({ id: z.uuid() }),
    z.strictObject({ opened: z.boolean() }),
  ),

  'announcements.changed': event(strictlyNothing),
  'announcements.open': event(strictlyNothing),
}
