/*
 * Checks where the button for a problem leads, and that a material service loss replaces the usual
 * offer with a link to the queue.
 */
import { expect, test } from 'vitest'
import {
  type RoutineProblem,
  routineProblemSchema,
} from '../../../../shared/records/routineProgress.ts'
import { routineProblemAction, routineProblemDescription } from './routineProblemAction.ts'

/**
 * The schema parses the fixture, so a problem that it doesn't accept fails here and not in a later
 * comparison.
 */
const problemOf = (fields: Partial<RoutineProblem>) =>
  routineProblemSchema.parse({
    code: 'unknown',
    summary: 'The calendar could not be read.',
    resolution: 'Try again.',
    action: 'retry',
    ...fields,
  })

// Memory health has two rows because the code picks the lane. A plain retry has no link, as the
// screen acts itself.
test.each([
  [{ action: 'memory-health', code: 'repair-failed' }, '/memory/health?lane=certain&delta=all'],
  [{ action: 'memory-health' }, '/memory/health?lane=candidate&delta=all'],
  [{ action: 'connector-settings' }, '/settings?section=connectors'],
  [
    { action: 'connector-settings', connectorSection: 'linkedin-messages' },
    '/settings?section=linkedin',
  ],
  [{ action: 'retry' }, undefined],
] satisfies [Partial<RoutineProblem>, string | undefined][])('%o leads to %s', (fields, href) => {
  expect(routineProblemAction(problemOf(fields)).href).toBe(href)
})

test('while a service is lost, there is only progress to see', () => {
  const problem = problemOf({
    supervision: {
      incidentIds: [],
      status: 'recovering',
      userActionRequired: false,
      materialImpact: 'material-service-loss',
    },
  })
  // The action is still 'retry' here, so the link proves that the service loss goes before it.
  expect(routineProblemAction(problem)).toMatchObject({
    label: 'View progress',
    href: '/work?tab=queue',
    description: routineProblemDescription(problem),
  })
})
