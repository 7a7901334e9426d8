/*
 * Pairs the channels that read, save and reset the dashboard with their records: each of these
 * answers with a whole dashboard, and one more gives the date.
 */
import * as z from 'zod'
import { dashboardSchema } from '../records/dashboard.ts'
import { dashboardDateContextSchema } from '../records/dashboardDate.ts'
import { nothing, request, strictlyNothing } from './channel.ts'

export const dashboardChannels = {
  'dashboard.get': request(nothing, dashboardSchema),
  'dashboard.save': request(z.object({ dashboard: dashboardSchema }), dashboardSchema),
  'dashboard.reset': request(nothing, dashboardSchema),
  /** The user's local date and week. */
  'dashboard.context.get': request(strictlyNothing, dashboardDateContextSchema),
}
