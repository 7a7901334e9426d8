/*
 * Checks the lines that describe the accounts, and the text for a run that has none.
 */
import { expect, test } from 'vitest'
import { externalAccountInstructions } from './externalAccountInstructions.ts'

test('each admitted account is told by its role, its rank and what it may be used for', () => {
  const text = externalAccountInstructions([
    {
      externalAccountId: 'a',
      providerFamily: 'google-workspace',
      role: 'unassigned',
      primary: false,
      resources: ['mail', 'calendar'],
    },
    {
      externalAccountId: 'b',
      providerFamily: 'microsoft-365',
      role: 'work',
      primary: true,
      resources: ['mail'],
    },
  ])
  // The first line is the introduction and the rules follow the accounts, so slice(1, 3) picks
  // exactly the two account lines, in the order given.
  expect(text.split('\n').slice(1, 3)).toEqual([
    '- google-workspace; role not assigned; active; resources: mail, calendar',
    '- microsoft-365; work; primary; resources: mail',
  ])
  // An empty list must give the warning instead of an introduction with no accounts under it.
  expect(externalAccountInstructions([])).toMatch(/^No external account is active for this run\./)
})
