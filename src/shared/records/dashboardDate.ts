import * as z from 'zod'
import { calendarDateSchema, offsetDateTimeSchema } from './scalars.ts'

/** The user's local date and its week, from Monday to Sunday. */
export const dashboardDateContextSchema = z
  .strictObject({
    localDate: calendarDateSchema,
    weekStart: calendarDateSchema,
    weekEnd: calendarDateSchema,
    /** The next local midnight. */
    nextDateBoundaryAt: offsetDateTimeSchema,
  })
  .refine(
    ({ localDate, weekStart, weekEnd }) => weekStart <= localDate && localDate <= weekEnd,
    'The local date must be inside the current week.',
  )
export type DashboardDateContext = z.infer<typeof dashboardDateContextSchema>
