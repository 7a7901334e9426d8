/*
 * Checks what AwakeTime reports while the test clock runs, is set back and sleeps.
 */
import { expect, test } from 'vitest'
import { TestClock } from '../../../test/support/TestClock.ts'
import { AwakeTime } from './AwakeTime.ts'

test('awake since the start or the last sleep, whoever notices it and however the clock is set', async () => {
  const hour = 3_600_000
  const clock = new TestClock('2030-05-01T08:00Z')
  const awakeTime = new AwakeTime(clock)
  const awake = () => {
    const { since, began } = awakeTime.look()
    return `${began} ${since.toISOString().slice(11, 16)}`
  }
  await clock.advance(hour)
  expect(awake()).toBe('startup 08:00')
  clock.set('2030-05-01T07:00Z')
  // One hour awake, counted back from the new wall time of 07:00, gives 06:00.
  expect(awake()).toBe('startup 06:00')

  clock.sleep(5 * hour)
  await clock.advance(20_000)
  // The last look was at 07:00, just before five hours of sleep, so waking counts from 12:00.
  expect(awake()).toBe('resume 12:00')

  // Where the monotonic clock goes on asleep, only the system knows.
  await clock.advance(3 * hour)
  expect(awake()).toBe('resume 12:00')
  awakeTime.resumed()
  expect(awake()).toBe('resume 15:00')
})
