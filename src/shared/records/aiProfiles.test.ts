/*
 * Feeds whole updates to the schema and looks at the issues it reports, so a case shows why an
 * update fails and not merely that it does.
 */
import { expect, test } from 'vitest'
import { aiProfileUpdateSchema } from './aiProfiles.ts'

const selection = { providerId: 'openai', modelId: null, reasoningOptionId: null }
const update = (...routineIds: string[]) => ({
  defaultProfile: selection,
  conversationOverride: null,
  backgroundOverride: null,
  routineOverrides: routineIds.map((routineId) => ({ routineId, profile: selection })),
})

test('an update of the AI defaults names each routine once and only known providers', () => {
  // A successful parse has no `error`, so `undefined` here means that the update was accepted.
  const problems = (value: object) =>
    aiProfileUpdateSchema.safeParse(value).error?.issues.map(({ message }) => message)

  expect(problems(update('email-triage', 'daily-briefing'))).toBeUndefined()
  expect(problems(update('email-triage', 'email-triage'))).toEqual([
    'Routine overrides must be unique',
  ])
  expect(
    problems({ ...update(), defaultProfile: { ...selection, providerId: 'other' } }),
  ).toHaveLength(1)
})
