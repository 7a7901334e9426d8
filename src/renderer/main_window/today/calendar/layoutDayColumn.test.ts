/*
 * Checks how the events of one day are put into columns, cut at midnight and stretched when short.
 */
import { expect, test } from 'vitest'
import type { CalendarEvent } from '../../../../shared/records/calendar.ts'
import { layoutDayColumn } from './layoutDayColumn.ts'

const timezone = 'Europe/Copenhagen'

/** From one time of March 2026 to another. */
const makeEvent = (from: string, to: string, eventKey = from) => {
  // The fixed offset is Copenhagen's until summer time begins late in March; later dates would
  // shift by an hour.
  const time = (text: string) => `2026-03-${text.replace(' ', 'T')}:00+01:00`
  return { eventKey, allDay: false, start: time(from), end: time(to) } as CalendarEvent
}

/**
 * Reduces each item to key, minutes and place, in the order that the layout returns.
 */
const layout = (events: CalendarEvent[], date = '2026-03-11') =>
  layoutDayColumn(events, date, timezone).map(({ event, top, bottom, column, columns }) => [
    event.eventKey,
    `${top}–${bottom}`,
    `${column} of ${columns}`,
  ])

test('events that overlap stand beside each other, the others take the whole width', () => {
  const events = [
    makeEvent('11 10:30', '11 11:00'),
    makeEvent('11 09:30', '11 10:30'),
    makeEvent('11 09:00', '11 10:00'),
    makeEvent('11 13:00', '11 13:05'),
    makeEvent('11 13:10', '11 14:00'),
    // A column that has become free is used again.
    makeEvent('11 13:30', '11 14:30'),
  ]
  // The event of 13:00 lasts 5 minutes but takes 20, so it overlaps the one at 13:10. It ends at
  // 800, which frees column 0 for the one at 810.
  expect(layout(events)).toEqual([
    ['11 09:00', '540–600', '0 of 2'],
    ['11 09:30', '570–630', '1 of 2'],
    ['11 10:30', '630–660', '0 of 1'],
    ['11 13:00', '780–800', '0 of 2'],
    ['11 13:10', '790–840', '1 of 2'],
    ['11 13:30', '810–870', '0 of 2'],
  ])
})

test('a night is cut at midnight, and one that ends there is not on the next day', () => {
  const events = [makeEvent('10 22:00', '11 08:00'), makeEvent('11 23:50', '12 00:00')]
  // 23:50 is minute 1430; its least height would reach 1450 and is cut to 1440.
  expect(layout(events)).toEqual([
    ['10 22:00', '0–480', '0 of 1'],
    ['11 23:50', '1430–1440', '0 of 1'],
  ])
  expect(layout(events, '2026-03-10')).toEqual([['10 22:00', '1320–1440', '0 of 1']])
  expect(layout(events, '2026-03-12')).toEqual([])
})
