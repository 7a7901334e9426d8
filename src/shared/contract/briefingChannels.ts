/*
 * Defines the channels that give a day's briefing and its evidence and record that it was viewed.
 */
import * as z from 'zod'
import {
  briefingChangeSchema,
  briefingDaySchema,
  briefingEvidenceSchema,
} from '../records/briefing.ts'
import { calendarDateSchema, recordIdSchema } from '../records/scalars.ts'
import { event, request } from './channel.ts'

/**
 * Shared by the requests below, which extend it, so a briefing is always addressed by its calendar
 * date.
 */
const day = z.object({ localDate: calendarDateSchema })

export const briefingChannels = {
  'briefing.get': request(day, briefingDaySchema),
  'briefing.evidence': request(day.extend({ evidenceId: recordIdSchema }), briefingEvidenceSchema),
  /** The user has seen the briefing as it was at this revision. */
  'briefing.viewed': request(
    day.extend({ revision: z.string().length(64) }),
    z.object({ recorded: z.boolean() }),
  ),

  'briefing.changed': event(briefingChangeSchema),
}
