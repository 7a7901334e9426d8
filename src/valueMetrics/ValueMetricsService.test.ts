/*
 * Runs the service against a real ledger in a folder of its own, with a clock that the test moves
 * and a week that it fills. Outcomes go in through record, or through a query that carries the
 * open tasks, and the sums of minutes in the reports are checked. The expected figures rest on the
 * minutes of the rate card, so a changed rate changes them too.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { makeBrief, makeBriefing } from '../../test/support/briefings.ts'
import { makeTestFolder } from '../../test/support/makeTestFolder.ts'
import { TestClock } from '../../test/support/TestClock.ts'
import type { ValueMetricsChange, ValueOutcome } from '../shared/records/valueMetrics.ts'
import { briefingViewOutcomes } from './briefingViewOutcomes.ts'
import { ValueMetricStore } from './ValueMetricStore.ts'
import { ValueMetricsService } from './ValueMetricsService.ts'
import { valueOutcome } from './valueOutcome.ts'

const dayMs = 24 * 60 * 60_000

/**
 * Calling open again gives a second service on the same folder and clock, as after a restart.
 */
async function openLedger(start = '2030-05-01T08:00:00Z') {
  const folder = await makeTestFolder()
  const clock = new TestClock(start)
  const changes: ValueMetricsChange[] = []
  const tasks: { obligationId: string }[] = []
  const open = () => {
    const service = new ValueMetricsService({
      store: new ValueMetricStore(folder, clock),
      clock,
      timezone: () => 'Europe/Berlin',
      week: async () => {
        // The Monday of the clock's week.
        const day = new Date(clock.now().getTime())
        // Goes back to Monday: getUTCDay gives 3 on a Wednesday, and (3 + 6) % 7 is 2 days back; a
        // Sunday is 0 and goes back 6.
        day.setUTCDate(day.getUTCDate() - ((day.getUTCDay() + 6) % 7))
        const weekStart = day.toISOString().slice(0, 10)
        // The array itself is handed over, so tasks pushed later are seen by the next query.
        return { weekStart, open: tasks as never }
      },
      changed: (change) => changes.push(change),
    })
    onTestFinished(() => service.close())
    return service
  }
  return { folder, clock, changes, tasks, open, service: open() }
}

/**
 * The run defaults to the time, so two calls with the same time make one outcome for the ledger.
 */
const recalled = (occurredAt: string, run = occurredAt): ValueOutcome =>
  valueOutcome({
    kind: 'memory.recall.answered',
    sourceFeature: 'conversations.interactive',
    occurredAt,
    deduplicationParts: ['memory.recall.answered', run],
  })

test('a briefing counts once, and a newer one takes back the meetings that it no longer holds', async () => {
  const { clock, service, changes } = await openLedger()
  const at = (start: string, end: string) => ({
    startsAt: `2030-05-01T${start}+02:00`,
    endsAt: `2030-05-01T${end}+02:00`,
  })
  const view = (revision: string, meetings: ReturnType<typeof makeBrief>[]) => {
    const briefing = { ...makeBriefing(meetings), localDate: '2030-05-01', revision }
    const { outcomes, reconciliations } = briefingViewOutcomes(briefing, clock.now())
    return service.record(outcomes, reconciliations)
  }
  const minutes = async () => {
    // The two figures come from separate SQL statements and must agree.
    const report = await service.query('time-returned', 'this-week')
    return [report.thisWeekValue, report.weeklySeries.at(-1)?.creditedValue]
  }
  // One second below the limit of twenty minutes, so it earns 12; the next one meets the limit
  // exactly and earns 18. With 15 for the briefing itself that makes 45.
  const short = makeBrief('Short', at('10:00:00', '10:19:59'))
  const long = makeBrief('Long', at('11:00:00', '11:20:00'))
  // The same meeting, from the calendar of somebody else.
  view('a'.repeat(64), [short, long, { ...short, meetingId: 'copy' }])
  expect(await minutes()).toEqual([45, 45])
  const told = changes.length
  view('a'.repeat(64), [short, long])
  expect(await minutes()).toEqual([45, 45])
  // A view that alters no figure must not announce a change.
  expect(changes).toHaveLength(told)

  view('b'.repeat(64), [long])
  // The short meeting is gone, so its 12 minutes are taken back: 45 - 12 = 33.
  expect(await minutes()).toEqual([33, 33])
  view('b'.repeat(64), [long])
  expect(await minutes()).toEqual([33, 33])
  // It has become longer, and the other is back.
  view('c'.repeat(64), [{ ...short, ...at('10:00:00', '10:40:00') }, long])
  // With the same event and start, the longer meeting keeps its outcome key but has another kind,
  // so it earns a new award of 18 while the old 12 stay taken back: 15 + 18 + 18 = 51.
  expect(await minutes()).toEqual([51, 51])
  const { breakdown } = await service.query('time-returned', 'all-time')
  // The short meeting's award and its correction add up to zero, so it has no row.
  expect(breakdown.map(({ label, quantity, creditedValue }) => [label, quantity, creditedValue])) //
    .toEqual([
      ['Meeting briefings', 2, 36],
      ['Daily briefing', 1, 15],
    ])
})

test('an open task counts once a week, and each period begins where the user lives', async () => {
  // In Berlin this is 23:59 on a Sunday, one minute before the next week begins.
  const { clock, service, tasks } = await openLedger('2030-05-05T21:59:00Z')
  tasks.push({ obligationId: 'one' }, { obligationId: 'two' })
  const report = async () => {
    const week = await service.query('time-returned', 'this-week')
    const ever = await service.query('time-returned', 'all-time')
    return [week.selectedPeriodValue, ever.lifetimeValue]
  }
  expect(await report()).toEqual([4, 4])
  // Sunday's last minute in Berlin, written with the offset of another place.
  service.record([recalled('2030-05-06T06:58:30+09:00'), recalled('2026-08-31T23:00:00Z')])
  // Only the first recall adds its 4 minutes. The second happened an hour before the rates took
  // effect and earns nothing.
  expect(await report()).toEqual([8, 8])
  clock.sleep(dayMs)
  // It is Monday now, so both tasks count anew for 4, and the lifetime grows from 8 to 12.
  expect(await report()).toEqual([4, 12])
})

test('a damaged ledger makes room for a new one', async () => {
  const { folder, service, open } = await openLedger()
  service.record([recalled('2030-05-01T08:00:00Z')])
  service.close()
  const place = join(folder, '.tav/value-metrics/v2')
  const file = join(place, 'value.sqlite')
  // Its beginning is whole, and it opens.
  writeFileSync(file, readFileSync(file).fill(7, 2 * 4096))

  const next = open()
  next.record([recalled('2030-05-01T08:00:00Z')])
  const { status, lifetimeValue } = await next.query('time-returned', 'all-time')
  expect({ status, lifetimeValue }).toEqual({ status: 'ready', lifetimeValue: 4 })
  // The old ledger would also have shown 4, since the outcome has the same key; this name is what
  // proves that it was set aside.
  expect((await readdir(place)).some((name) => name.includes('.corrupt-'))).toBe(true)
  next.close()
  // A closed store gives a report without figures, whose versions come from the catalog. An
  // unknown metric is still thrown.
  expect(await next.query('time-returned', 'all-time')).toMatchObject({
    status: 'unavailable',
    methodology: { rateCardVersions: ['time-returned-2026-09-01'] },
  })
  await expect(next.query('steps', 'all-time')).rejects.toThrow('Unknown value metric: steps')
})
