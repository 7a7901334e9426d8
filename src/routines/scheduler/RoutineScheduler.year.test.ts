import { Temporal } from 'temporal-polyfill'
import { expect, test } from 'vitest'
import { openScheduler } from '../../../test/support/openScheduler.ts'
import { TestClock } from '../../../test/support/TestClock.ts'
import { routineIdSchema } from '../../shared/records/routines.ts'

const minute = 60_000
const hour = 60 * minute

test('a year with nights asleep, new clocks, a new zone, a wrong clock and two weeks of pause', async () => {
  const clock = new TestClock('2030-01-01T12:00:00Z')
  const { scheduler, execution, surroundings, policy, database } = await openScheduler({ clock })
  // Thousands of writes, and no crash to survive.
  database.sql.pragma('synchronous = OFF')
  execution.missing = new Set(routineIdSchema.exclude(['daily-briefing']).options)
  await scheduler.prepareSettings()
  scheduler.start()

  const startedOn: Record<string, string[]> = {}
  const expected: typeof startedOn = {}
  for (let day = 1; day <= 364; day++) {
    const date = Temporal.PlainDate.from('2030-01-01').add({ days: day })
    const isPaused = day >= 60 && day < 74
    policy.globalPaused = isPaused
    if (day === 151) surroundings.timeZone = 'America/New_York'
    const { timeZone } = surroundings
    // On every third day the computer sleeps over the time of the briefing.
    const plainTime = day % 3 ? '05:59' : '08:00'
    const morning = date.toZonedDateTime({ timeZone, plainTime }).epochMilliseconds
    clock.sleep(morning - clock.now().getTime())
    await clock.advance(1.5 * minute)
    if (day === 31 || day === 200) {
      clock.sleep(day === 31 ? 2 * 365 * 24 * hour : 25 * hour)
      await clock.advance(hour)
      clock.set(new Date(morning + hour).toISOString())
      await clock.advance(minute)
    }
    startedOn[`${date}`] = execution.turns
      .splice(0)
      .map(({ scheduledFor }) =>
        Temporal.Instant.from(scheduledFor)
          .toZonedDateTimeISO(timeZone)
          .toPlainDateTime()
          .toString({ smallestUnit: 'minute' }),
      )
    expected[`${date}`] = isPaused ? [] : [`${date}T06:00`]
  }
  // Shown a day two years ahead, nobody can know better.
  expected['2030-02-01']!.push('2032-02-01T06:00')
  // So it is a day ahead, but on the day itself there is a new briefing.
  expected['2030-07-20']!.push('2030-07-21T06:00')
  // The one that waited for the end of the pause stands for all that were due in it.
  expected['2030-03-16']!.unshift('2030-03-02T06:00')
  expect(startedOn).toEqual(expected)
  expect(execution.mostAtOnce).toBe(1)
})
