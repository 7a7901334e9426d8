/*
 * Tests the dashboard from two sides: the schema has to refuse faults with the right path and
 * message, and the functions that add, remove, place and sort panels have to give the expected
 * layouts. Apart from the compaction test, the tests start from a fresh default dashboard. Its
 * seven panels and their places are the source of many numbers expected here, so moving or
 * resizing a default panel means working these out again.
 */
import { describe, expect, test } from 'vitest'
import {
  type Dashboard,
  type DashboardLayoutItem,
  type DashboardPanelType,
  dashboardSchema,
} from './dashboard.ts'
import {
  addDashboardPanel,
  appendPanelLayout,
  compactLayoutUpward,
  defaultDashboard,
  newPanelInstanceId,
  removeDashboardPanel,
  sortedDashboard,
} from './dashboardLayout.ts'

/**
 * Takes the numbers in the order of the default places: column, row, width, height.
 */
const item = (instanceId: string, x: number, y: number, w: number, h: number) => ({
  instanceId,
  x,
  y,
  w,
  h,
})

describe('a dashboard is refused with every fault', () => {
  // Edits a new dashboard for each case, so no case affects another. The result is empty when the
  // dashboard is accepted. The whole list is compared in order, so an edit must not cause a fault
  // beyond those expected.
  const change = (edit: (dashboard: Dashboard) => void) => {
    const dashboard = defaultDashboard()
    edit(dashboard)
    const { error } = dashboardSchema.safeParse(dashboard)
    return error?.issues.map(({ path, message }) => `${path.join('.')}: ${message}`) ?? []
  }
  // Changes the first wide entry, 'today-up-next', which is 12 columns wide and 5 rows high at the
  // top left. Moving it to x 1 therefore reaches 13 of 12 columns, and width 3 with height 4.5
  // falls below its minimum of 4 and 5.
  const place = (fields: Partial<DashboardLayoutItem>) => (dashboard: Dashboard) =>
    Object.assign(dashboard.layouts.wide[0]!, fields)

  test.each<{ name: string; edit: (dashboard: Dashboard) => void; expected: string[] }>([
    {
      name: 'half rows are fine',
      // The last wide entry has nothing beneath it, so it can slide from row 27 to 27.5 and grow
      // without overlapping.
      edit: ({ layouts }) => Object.assign(layouts.wide[6]!, { y: 27.5, h: 6.5 }),
      expected: [],
    },
    {
      name: 'two panels of a type',
      // The new panel gets index 7 after the seven defaults. It has no place in any layout, which
      // adds one fault per breakpoint.
      edit: ({ panels }) =>
        panels.push({ instanceId: 'more', panelType: 'tasks', configuration: {} }),
      expected: [
        'panels.7.panelType: Dashboard panel types cannot be duplicated',
        'layouts.wide: Every dashboard panel must have one layout entry',
        'layouts.compact: Every dashboard panel must have one layout entry',
        'layouts.stacked: Every dashboard panel must have one layout entry',
      ],
    },
    {
      name: 'two panels of an id',
      // The panel at index 6 is the value panel, whose type may repeat. Another panel would add
      // the fault of a duplicated type.
      edit: ({ panels }) => panels.push(panels[6]!),
      expected: ['panels: Dashboard panel instance IDs must be unique'],
    },
    {
      name: 'a panel beyond the edge',
      edit: place({ x: 1 }),
      expected: ['layouts.wide.0: Dashboard panel exceeds the breakpoint width'],
    },
    {
      name: 'a panel too small',
      edit: place({ w: 3, h: 4.5 }),
      expected: [
        'layouts.wide.0.w: Dashboard panel is narrower than its minimum width',
        'layouts.wide.0.h: Dashboard panel height is outside its allowed range',
      ],
    },
    {
      name: 'a panel placed twice',
      // The copy lies exactly on the entry it was copied from, hence the overlap beside the
      // repeated id.
      edit: ({ layouts }) => layouts.stacked.push({ ...layouts.stacked[6]! }),
      expected: [
        'layouts.stacked.7.instanceId: Dashboard layout entries must be unique',
        'layouts.stacked.7: Dashboard panels cannot overlap',
      ],
    },
    {
      name: 'an unknown panel',
      edit: place({ instanceId: 'lost' }),
      expected: [
        'layouts.wide.0.instanceId: Dashboard layout references an unknown panel',
        'layouts.wide: Every dashboard panel must have one layout entry',
      ],
    },
  ])('$name', ({ edit, expected }) => {
    expect(change(edit)).toEqual(expected)
  })

  test('a place between half rows, or a setting that a panel does not have', () => {
    // These faults come from the field checks, with wording that belongs to zod, so the test asks
    // only for some issue.
    expect(change(place({ y: 0.25 }))).not.toEqual([])
    const configure = ({ panels }: Dashboard) =>
      Object.assign(panels[0]!.configuration, { period: 'all-time' })
    expect(change(configure)).not.toEqual([])
  })
})

// Each pair is width and height. A new value panel is 4 wide and not 6 like the default one,
// because sizes are looked up under 'today-value-metric', which has no default place.
test.each<{ panelType: DashboardPanelType; wide: number[]; compact: number[]; stacked: number[] }>([
  { panelType: 'linkedin-content-pulse', wide: [12, 14], compact: [6, 14], stacked: [1, 14] },
  { panelType: 'linkedin-messages', wide: [6, 12], compact: [6, 12], stacked: [1, 12] },
  { panelType: 'active-projects', wide: [6, 10], compact: [6, 9], stacked: [1, 10] },
  { panelType: 'recent-changes', wide: [4, 7], compact: [6, 7], stacked: [1, 7] },
  { panelType: 'value-metric', wide: [4, 5], compact: [6, 5], stacked: [1, 5] },
  { panelType: 'ai-usage', wide: [4, 4], compact: [6, 4], stacked: [1, 4] },
])('a new $panelType panel stands below the others in its own size', ({ panelType, ...sizes }) => {
  const { layouts } = defaultDashboard()
  // The lowest edges of the default places: 27 + 6, 49 + 5 and 51 + 7.
  const bottoms = { wide: 33, compact: 54, stacked: 58 }
  for (const breakpoint of ['wide', 'compact', 'stacked'] as const) {
    const [w, h] = sizes[breakpoint]
    const placed = appendPanelLayout(layouts[breakpoint], 'new', panelType, breakpoint).at(-1)
    expect(placed).toEqual({ instanceId: 'new', x: 0, y: bottoms[breakpoint], w, h })
  }
})

test('each value panel has an id of its own', () => {
  const dashboard = defaultDashboard()
  const configuration = { metricId: 'time-returned', presentation: 'trend', period: 'this-week' }
  // Each new id is pushed into the same dashboard, so the next call finds it taken. The copies
  // have no places, which does no harm because only the panels are read and nothing is parsed.
  const ids = [1, 2, 3].map(() => {
    const instanceId = newPanelInstanceId(dashboard, 'value-metric', configuration)
    dashboard.panels.push({ ...dashboard.panels.at(-1)!, instanceId })
    return instanceId
  })
  const first = 'today-value-metric-time-returned-trend'
  expect(ids).toEqual([first, `${first}-2`, `${first}-3`])
  // No number is added although that id is taken; the rule of one panel per type keeps such ids
  // unique.
  expect(newPanelInstanceId(dashboard, 'tasks', {})).toBe('today-tasks')
})

test('panels move up until another one holds them', () => {
  // Taken from the top, 'first' and 'beside' find nothing above them and go to row 0. 'second'
  // lands on 'first' at row 2, and 'last', in columns 2 to 5, lands on 'second' at row 4 without
  // meeting 'beside'.
  const items = [
    item('last', 2, 20, 4, 2.5),
    item('second', 0, 10, 4, 2),
    item('beside', 6, 4, 4, 3),
    item('first', 0, 3, 4, 2),
  ]
  expect(compactLayoutUpward(items)).toEqual([
    item('first', 0, 0, 4, 2),
    item('beside', 6, 0, 4, 3),
    item('second', 0, 2, 4, 2),
    item('last', 2, 4, 4, 2.5),
  ])
})

test('a panel is added once, a value as often as the dashboard has room', () => {
  const added = addDashboardPanel(defaultDashboard(), 'recent-changes')
  expect(added.panels.at(-1)?.instanceId).toBe('today-recent-changes')
  expect(added.layouts.wide.at(-1)).toEqual(item('today-recent-changes', 0, 33, 4, 7))
  // The default dashboard already has tasks, so nothing changes.
  expect(addDashboardPanel(added, 'tasks')).toEqual(added)

  let full = added
  // Starts at 8 panels and adds 16. The default value panel holds the id without a number, so the
  // new ones run from 2 to 17.
  while (full.panels.length < 24) full = addDashboardPanel(full, 'value-metric')
  expect(full.panels.at(-1)).toMatchObject({
    instanceId: 'today-value-metric-time-returned-summary-17',
    configuration: { period: 'all-time' },
  })
  expect(() => addDashboardPanel(full, 'value-metric')).toThrow()
})

test('a removed panel leaves no gap', () => {
  const dashboard = removeDashboardPanel(defaultDashboard(), 'today-up-next')
  expect(dashboard.panels).toHaveLength(6)
  // The removed panel was 5 rows high across the full width, so both panels beneath it move from
  // row 5 to row 0.
  expect(dashboard.layouts.wide.slice(0, 2)).toEqual([
    item('today-tasks', 0, 0, 6, 12),
    item('today-email', 6, 0, 6, 12),
  ])
  // The layouts are already compact and sorted, so compacting them again changes nothing.
  expect(removeDashboardPanel(dashboard, 'unknown')).toEqual(dashboard)
})

test('a saved dashboard lists its panels as they stand', () => {
  const dashboard = defaultDashboard()
  // Only the order of the entries changes, not their places, so sorting has to bring both
  // dashboards to the same form.
  const reversed = { ...dashboard.layouts, wide: dashboard.layouts.wide.toReversed() }
  expect(sortedDashboard({ ...dashboard, layouts: reversed })).toEqual(sortedDashboard(dashboard))
})
