import { expect, test } from 'vitest'
import { beginDay } from './support/beginDay.ts'

test.each(['Claude', 'ChatGPT'] as const)('a new user’s first days with %s', async (provider) => {
  const anna = await beginDay(provider)
  // On Thursday evening Anna sets Tavrin up, and goes to bed.
  await anna.setUp()
  await anna.sleepUntil('Friday 07:20')

  // In the morning her day is prepared. Before its first meeting she wonders what she has promised.
  await anna.sees('Ben Ortiz: two floors or one')
  await anna.press('Open briefing')
  await anna.sees('What was said last')
  await anna.ask('What did I promise Ben?')
  await anna.sees('Without the ground survey he can plan one floor only.')
  await anna.sees('I will bring the ground survey to our next meeting.')
  await anna.openDocument('Ground survey.pdf')

  await anna.goTo('Today')
  await anna.goTo('Overview')
  expect(await anna.draftReply(/^Ben Ortiz/)).toContain('Hello Ben')
  await anna.doTask('Confirm the two floors by tomorrow noon')
  await anna.editPriority('Build two floors in Odense')

  // The laptop is closed in the afternoon, and opened again in New York.
  await anna.wakeUp('Friday 15:00', 'America/New_York')
  await anna.goTo('Today')
  await anna.sees('Dinner with the museum board')
  await anna.sees('1:00 PM')

  // The weekly review has found something that only she can know.
  await anna.sleepUntil('Sunday 09:00')
  await anna.goTo('Work')
  await anna.goTo('Needs attention')
  await anna.sees('The lease was cancelled. Is this project over?')
  await anna.press('Apply all changes (1)')
  await anna.sees('No decisions waiting.')

  // On her next computer all is there again.
  await anna.takeNewComputer()
  await anna.goTo('Today')
  await anna.goTo('Briefing')
  await anna.sees('Checked May 12, 8:0')
  await anna.goTo('Work')
  await anna.goTo('Needs attention')
  await anna.press('View handled decisions')
  await anna.sees('The lease was cancelled. Is this project over?')
  await anna.press('What did I promise Ben?')
  await anna.openDocument('Ground survey.pdf')
  await anna.goTo('Memory')
  await anna.goTo('Priorities')
  await anna.sees('Build two floors in Odense')
  // Where her tasks are kept.
  await anna.goTo('Browse')
  await anna.sees('Notes/Obligations/')
})
