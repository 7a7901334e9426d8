/*
 * Describes the setup journey: its steps, the sources chosen for it and the draft entered before a
 * workspace exists. Most steps answer with the journey as a whole, and setup.changed carries the
 * same schema, so a page can handle answers and events in one way. The source channels answer with
 * a list of chosen sources instead.
 */
import * as z from 'zod'
import { mailAccountSchema } from '../records/emailTriage.ts'
import { usageReportSchema } from '../records/runtimeStatus.ts'
import { recordIdSchema } from '../records/scalars.ts'
import {
  setupDraftSchema,
  setupHistoryWindowSchema,
  setupJobKindSchema,
  setupJourneySchema,
  setupStepSchema,
  setupTaskItemSchema,
} from '../records/setupJourney.ts'
import {
  mostSetupSources,
  setupHistorySelectionSchema,
  setupMessageSearchResultSchema,
  setupMessageSearchSchema,
  setupSourceSelectionSchema,
} from '../records/setupSources.ts'
import { event, request, strictlyNothing } from './channel.ts'

/**
 * One request object stands for the steps that need no input. A step that comes to need some must
 * get a request of its own, or the input of the others changes with it.
 */
const journeyStep = request(strictlyNothing, setupJourneySchema)
/**
 * The limit applies to the answers of list, choose, history, remove and messages.add, so a handler
 * that lets the list grow beyond mostSetupSources gives an answer that doesn't fit.
 */
const chosenSources = z.array(setupSourceSelectionSchema).max(mostSetupSources)
/**
 * Serves both to remove a source and to add a message, so the id means something different in
 * each.
 */
const chosenId = z.strictObject({ id: z.string().min(1) })

/**
 * For the learning start, an empty list of accounts is valid and differs from leaving the list
 * out: only a given list replaces the included accounts.
 */
export const setupChannels = {
  'setup.get': journeyStep,
  'setup.begin': journeyStep,
  'setup.resume': journeyStep,
  'setup.dismiss': journeyStep,
  /** Hides the reminder on Today. */
  'setup.reminder.dismiss': journeyStep,
  'setup.pause': journeyStep,
  'setup.review.resume': journeyStep,
  'setup.visit': request(z.strictObject({ step: setupStepSchema }), setupJourneySchema),
  'setup.accounts.continue': journeyStep,
  'setup.learning.start': request(
    z.strictObject({
      background: z.boolean().optional(),
      /** When given, these become the included accounts first. */
      selectedExternalAccountIds: z.array(recordIdSchema).max(20).optional(),
    }),
    setupJourneySchema,
  ),
  'setup.historyWindow.update': request(
    z.strictObject({ days: setupHistoryWindowSchema }),
    setupJourneySchema,
  ),
  'setup.job.retry': request(z.strictObject({ kind: setupJobKindSchema }), setupJourneySchema),
  /** Goes on with the results that there are. */
  'setup.partial': journeyStep,
  'setup.handoff': journeyStep,
  'setup.acknowledge': request(z.strictObject({ token: z.string().min(1) }), setupJourneySchema),
  /** The tasks that setup found for Today. */
  'setup.tasks': request(strictlyNothing, z.array(setupTaskItemSchema).max(5)),
  /** The plan usage of the AI providers that setup uses. */
  'setup.usage': request(strictlyNothing, z.array(usageReportSchema).max(10)),
  'setup.changed': event(setupJourneySchema),
  'setup.open': event(strictlyNothing),

  /** What the user entered before there was a workspace. */
  'setup.draft.get': request(strictlyNothing, setupDraftSchema.nullable()),
  'setup.draft.save': request(setupDraftSchema, z.object({ saved: z.literal(true) })),

  'setup.sources.list': request(strictlyNothing, chosenSources),
  'setup.sources.choose': request(
    z.strictObject({
      kind: z.enum(['documents', 'memory']),
      mode: z.enum(['files', 'folders']),
    }),
    chosenSources,
  ),
  'setup.sources.history': request(setupHistorySelectionSchema, chosenSources),
  'setup.sources.remove': request(chosenId, chosenSources),
  'setup.messages.accounts': request(strictlyNothing, z.array(mailAccountSchema)),
  'setup.messages.search': request(setupMessageSearchSchema, setupMessageSearchResultSchema),
  'setup.messages.add': request(chosenId, chosenSources),
}
