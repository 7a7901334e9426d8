/*
 * These tests build small dashboards, send them through a step, a drag, a preset or a bare
 * normalisation, and compare the places that come out. The expected numbers are those after the
 * whole path: the change, the giving way of the other panels and the move upwards. So a single
 * step of half a row can show up as a jump of several rows.
 */
import { describe, expect, test } from 'vitest'
import {
  type Dashboard,
  type DashboardBreakpoint,
  type DashboardPanelType,
  dashboardSchema,
} from '../../../../shared/records/dashboard.ts'
import { addDashboardPanel, defaultDashboard } from '../../../../shared/records/dashboardLayout.ts'
import {
  applyWidthPreset,
  dragDashboardPanel,
  moveDashboardPanel,
  normalizeDashboardLayout,
  type PanelStep,
  presetPanelHeight,
  setPanelHeight,
  widthPresetColumns,
} from './dashboardSteps.ts'

/** Panels below each other, at the left of a wide dashboard. */
function makeDashboard(...types: Exclude<DashboardPanelType, 'value-metric'>[]): Dashboard {
  // Fields other than the panels and layouts come from the default dashboard. All three layouts
  // are emptied together with the panels, so none of them names a panel that isn't there.
  const empty: Dashboard = {
    ...defaultDashboard(),
    panels: [],
    layouts: { wide: [], compact: [], stacked: [] },
  }
  return types.reduce((dashboard, type) => addDashboardPanel(dashboard, type), empty)
}

/**
 * Keys keep the order of the layout's items, which the drag tests read with Object.keys to check
 * who comes first.
 */
const places = (dashboard: Dashboard, breakpoint: DashboardBreakpoint = 'wide') =>
  Object.fromEntries(
    dashboard.layouts[breakpoint].map(({ instanceId, x, y, w, h }) => [
      instanceId.replace('today-', ''),
      [x, y, w, h],
    ]),
  )

// The stack starts with recent-changes at rows 0 to 7, tasks at 7 to 19 and email from 19, each 6
// columns wide. High counts of times run into a limit: 9 steps to the right stop at column 6,
// where nothing is above tasks any more, so it also rises to row 0.
test.each<{ step: PanelStep; times?: number; panel: string; expected: number[] }>([
  { step: 'up', panel: 'tasks', expected: [0, 0, 6, 12] },
  { step: 'down', panel: 'tasks', expected: [0, 19, 6, 12] },
  { step: 'left', panel: 'tasks', expected: [0, 7, 6, 12] },
  { step: 'right', times: 9, panel: 'tasks', expected: [6, 0, 6, 12] },
  { step: 'wider', times: 9, panel: 'recent-changes', expected: [0, 0, 12, 7] },
  { step: 'narrower', times: 9, panel: 'tasks', expected: [0, 7, 4, 12] },
  { step: 'shorter', times: 99, panel: 'tasks', expected: [0, 7, 6, 6] },
  { step: 'taller', panel: 'tasks', expected: [0, 7, 6, 12.5] },
])('$panel takes the step $step', ({ step, times = 1, panel, expected }) => {
  let dashboard = makeDashboard('recent-changes', 'tasks', 'email')
  for (let time = 0; time < times; time++)
    dashboard = moveDashboardPanel(dashboard, 'wide', `today-${panel}`, step)
  expect(places(dashboard)[panel]).toEqual(expected)
})

// From x 9 and w 3, one step gives w 4; 9 + 4 would pass the 12 columns, so x becomes 8.
test('a panel at the edge that grows moves over', () => {
  const dashboard = makeDashboard('ai-usage')
  const atEdge = { ...dashboard.layouts.wide[0]!, x: 9, w: 3 }
  const narrow = dashboardSchema.parse({
    ...dashboard,
    layouts: { ...dashboard.layouts, wide: [atEdge] },
  })
  const wider = moveDashboardPanel(narrow, 'wide', 'today-ai-usage', 'wider')
  expect(places(wider)).toEqual({ 'ai-usage': [8, 0, 4, 4] })
})

describe('a dragged panel changes places when half of another one is passed', () => {
  test.each([
    { name: 'a little down', to: { x: 0, y: 5.5 }, order: ['recent-changes', 'tasks', 'email'] },
    { name: 'over the middle', to: { x: 0, y: 6.5 }, order: ['tasks', 'recent-changes', 'email'] },
    { name: 'to the end', to: { x: 0, y: 90 }, order: ['tasks', 'email', 'recent-changes'] },
  ])('$name', ({ to, order }) => {
    const dashboard = makeDashboard('recent-changes', 'tasks', 'email')
    const dragged = dragDashboardPanel(dashboard, 'wide', {
      instanceId: 'today-recent-changes',
      ...to,
    })
    expect(Object.keys(places(dragged))).toEqual(order)
  })

  // Email isn't passed here, so it is placed after tasks and pushed below it: tasks ends at 5 + 12
  // = 17, where email begins.
  test('or gives way to it when it comes from beside', () => {
    const dragged = dragDashboardPanel(defaultDashboard(), 'wide', {
      instanceId: 'today-tasks',
      x: 6,
      y: 7,
    })
    expect(places(dragged)).toMatchObject({ tasks: [6, 5, 6, 12], email: [6, 17, 6, 12] })
  })

  // Equality covers the order of the items too, so a drag without movement must not even reorder
  // the layout.
  test('and leaves all as it was where it began', () => {
    const dashboard = defaultDashboard()
    for (const item of dashboard.layouts.wide)
      expect(dragDashboardPanel(dashboard, 'wide', item)).toEqual(dashboard)
  })
})

test('what a layout is given is rounded and kept within its limits', () => {
  const { panels } = makeDashboard('tasks')
  // The page has 6 columns here. A width of 20 becomes 6, which leaves only x 0. A height of 7.25
  // doubles to 14.5, rounds to 15 and gives 7.5, while 7.2 gives 7.
  const place = (x: number, y: number, w: number, h: number) =>
    normalizeDashboardLayout([{ instanceId: 'today-tasks', x, y, w, h }], panels, 'compact')[0]
  expect(place(3, 0.2, 20, 7.25)).toMatchObject({ x: 0, y: 0, w: 6, h: 7.5 })
  expect(place(-1, 0, 1, 7.2)).toMatchObject({ x: 0, w: 3, h: 7 })
})

test('the presets fit the panel and the width of the page', () => {
  expect(widthPresetColumns('ai-usage', 'wide', 'quarter')).toBe(3)
  expect(widthPresetColumns('tasks', 'wide', 'quarter')).toBeNull()
  expect(widthPresetColumns('ai-usage', 'compact', 'third')).toBe(2)
  expect(widthPresetColumns('ai-usage', 'compact', 'quarter')).toBeNull()
  expect(widthPresetColumns('tasks', 'stacked', 'half')).toBeNull()
  const tall = (type: DashboardPanelType) => presetPanelHeight(type, 'wide', 'tall')
  expect([tall('up-next'), tall('email'), tall('linkedin-content-pulse')]).toEqual([11, 24, 28])

  // Applying the same preset twice must change nothing more, and a height far too great ends at
  // the panel's maximum.
  const dashboard = defaultDashboard()
  const half = applyWidthPreset(dashboard, 'wide', 'today-up-next', 'half')
  expect(places(half)['up-next']).toEqual([0, 0, 6, 5])
  expect(applyWidthPreset(half, 'wide', 'today-up-next', 'half')).toEqual(half)
  expect(places(setPanelHeight(dashboard, 'wide', 'today-up-next', 900))['up-next']?.[3]).toBe(64)
})
