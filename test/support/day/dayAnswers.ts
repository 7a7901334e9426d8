import type { Answers } from '../AnswerTable.ts'
import { briefingAnswers } from './briefing.ts'
import { calendarAnswers } from './calendar.ts'
import { linkedInAnswers } from './linkedIn.ts'
import { mailAnswers } from './mail.ts'
import { priorityAnswers } from './priorities.ts'
import { routineAnswers } from './routines.ts'
import { taskAnswers } from './tasks.ts'
import { valueMetricAnswers } from './valueMetrics.ts'

/**
 * One day of the invented executive, as the window sees it: for an `AnswerTable`, where a test wants
 * to know what the services say. What the user changes stays changed.
 */
export const dayAnswers = (): Answers => ({
  ...briefingAnswers,
  ...calendarAnswers,
  ...linkedInAnswers(),
  ...mailAnswers(),
  ...priorityAnswers(),
  ...routineAnswers(),
  ...taskAnswers(),
  ...valueMetricAnswers,
})
