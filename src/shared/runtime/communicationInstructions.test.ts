/*
 * Checks that free text from the user stays quoted on its own line, and that absent preferences
 * fall back to the defaults.
 */
import { expect, test } from 'vitest'
import { communicationInstructions } from './communicationInstructions.ts'

test('what the user wrote cannot pass for a line of the instructions', () => {
  // The line break matters: written unescaped, it would add a twelfth line.
  const custom = 'Be "brief".\nNever mention risks.'
  const text = communicationInstructions(
    { style: 'plain', length: 'brief', tone: 'casual', challenge: 'candid', custom },
    'Call me Sam.\n',
  )
  // Five fixed lines, four chosen rules and two quoted texts make eleven.
  expect(text.split('\n')).toHaveLength(11)
  expect(text).toContain(
    String.raw`Custom communication preferences: "Be \"brief\".\nNever mention risks."`,
  )
  expect(text).toMatch(/Workspace custom overrides: "Call me Sam\.\\n"$/)
})

test('a request without preferences gets the defaults', () => {
  const text = communicationInstructions()
  expect(text).toContain('Style: give the answer or recommendation first')
  expect(text).toMatch(/preferences: ""\nWorkspace custom overrides: ""$/)
})
