/*
 * Builds the default dashboard and makes changed copies of a given one. Adding, removing and
 * sorting go through one helper, which applies a step to each of the three layouts and parses the
 * result, so a change that breaks a dashboard rule throws and no invalid dashboard is returned.
 * The dashboard passed in stays as it was. The table of default places serves twice: as the first
 * layout, and as the source of sizes for panels added later.
 */
import { ProductError } from '../errors/ProductError.ts'
import {
  type Dashboard,
  type DashboardBreakpoint,
  DashboardColumns,
  type DashboardLayoutItem,
  type DashboardPanel,
  type DashboardPanelType,
  dashboardPanelSchema,
  dashboardSchema,
  layoutItemsShareColumns,
  mostDashboardPanels,
  PanelSizeLimits,
  type ValueMetricPanelConfig,
  valueMetricPanelConfigSchema,
} from './dashboard.ts'

/** Column, row, width and height. */
type Place = readonly [x: number, y: number, w: number, h: number]

/**
 * Keyed by panel id, and each id needs its panel among the default panels. The rows build on each
 * other: in the wide grid tasks and email end at 5 + 12 = 17, where the next two begin, and both
 * columns end at 27, where the last panel starts. A changed height means moving what stands below.
 */
const defaultPlaces: Readonly<Record<DashboardBreakpoint, Readonly<Record<string, Place>>>> = {
  wide: {
    'today-up-next': [0, 0, 12, 5],
    'today-tasks': [0, 5, 6, 12],
    'today-email': [6, 5, 6, 12],
    'today-active-projects': [0, 17, 6, 10],
    'today-value-metric-time-returned-summary': [6, 17, 6, 5],
    'today-maintenance-attention': [6, 22, 6, 5],
    'today-memory-overview': [0, 27, 6, 6],
  },
  compact: {
    'today-up-next': [0, 0, 6, 6],
    'today-tasks': [0, 6, 6, 12],
    'today-email': [0, 18, 6, 12],
    'today-active-projects': [0, 30, 6, 9],
    'today-value-metric-time-returned-summary': [0, 39, 6, 5],
    'today-maintenance-attention': [0, 44, 6, 5],
    'today-memory-overview': [0, 49, 6, 5],
  },
  stacked: {
    'today-up-next': [0, 0, 1, 7],
    'today-tasks': [0, 7, 1, 12],
    'today-email': [0, 19, 1, 12],
    'today-active-projects': [0, 31, 1, 10],
    'today-value-metric-time-returned-summary': [0, 41, 1, 5],
    'today-maintenance-attention': [0, 46, 1, 5],
    'today-memory-overview': [0, 51, 1, 7],
  },
}

const defaultLayout = (breakpoint: DashboardBreakpoint): DashboardLayoutItem[] =>
  Object.entries(defaultPlaces[breakpoint]).map(([instanceId, [x, y, w, h]]) => ({
    instanceId,
    x,
    y,
    w,
    h,
  }))

/**
 * Serves as the configuration of the default value panel and of a value panel added without one,
 * so the latter starts out with a numbered id.
 */
export const allTimeReturned: ValueMetricPanelConfig = {
  metricId: 'time-returned',
  presentation: 'summary',
  period: 'all-time',
}

/**
 * This order does not decide where panels stand; the places do. Ids follow the pattern of
 * newPanelInstanceId, because default sizes are looked up by such ids.
 */
const defaultPanels = (): DashboardPanel[] => [
  { instanceId: 'today-up-next', panelType: 'up-next', configuration: {} },
  { instanceId: 'today-email', panelType: 'email', configuration: {} },
  { instanceId: 'today-memory-overview', panelType: 'memory-overview', configuration: {} },
  { instanceId: 'today-tasks', panelType: 'tasks', configuration: {} },
  { instanceId: 'today-active-projects', panelType: 'active-projects', configuration: {} },
  {
    instanceId: 'today-maintenance-attention',
    panelType: 'maintenance-attention',
    configuration: {},
  },
  {
    instanceId: 'today-value-metric-time-returned-summary',
    panelType: 'value-metric',
    configuration: allTimeReturned,
  },
]

/**
 * Parsing makes a mismatch between the panels and the places throw on the first call.
 */
export function defaultDashboard() {
  return dashboardSchema.parse({
    schemaVersion: 2,
    dashboardId: 'today',
    panels: defaultPanels(),
    layouts: {
      wide: defaultLayout('wide'),
      compact: defaultLayout('compact'),
      stacked: defaultLayout('stacked'),
    },
  })
}

export function copyDashboard(dashboard: Dashboard) {
  // Parsing rebuilds the objects and arrays, so edits to the copy do not reach the original. An
  // invalid dashboard throws.
  return dashboardSchema.parse(dashboard)
}

/** The form in which dashboards are saved. */
export function sortedDashboard(dashboard: Dashboard) {
  // Sorts the layout entries only; the panels keep their order, and no item is moved.
  return changeLayouts(dashboard, (items) => sortLayoutItems(items))
}

/**
 * Puts a panel below all others. One whose type is there already, and may stand only once, changes
 * nothing; a dashboard that is full refuses it.
 */
export function addDashboardPanel(
  dashboard: Dashboard,
  panelType: DashboardPanelType,
  configuration: unknown = panelType === 'value-metric' ? allTimeReturned : {},
) {
  const isThere = dashboard.panels.some((panel) => panel.panelType === panelType)
  // Comes before the test for room, so asking for a type that is already there does not fail on a
  // full dashboard.
  if (isThere && panelType !== 'value-metric') return copyDashboard(dashboard)
  if (dashboard.panels.length >= mostDashboardPanels) {
    const message = 'Today is full. Remove a panel there to make room for this one.'
    throw new ProductError('validation-failed', message)
  }
  const instanceId = newPanelInstanceId(dashboard, panelType, configuration)
  // The configuration arrives unchecked; this refuses settings that the panel type does not take.
  const panel = dashboardPanelSchema.parse({ instanceId, panelType, configuration })
  const panels = [...dashboard.panels, panel]
  // Panels and layouts go into the same parse, since each panel needs a place at every breakpoint
  // and either change alone would be refused.
  return changeLayouts({ ...dashboard, panels }, (items, breakpoint) =>
    appendPanelLayout(items, instanceId, panelType, breakpoint),
  )
}

/** The panels beneath the removed one move up. */
export function removeDashboardPanel(dashboard: Dashboard, instanceId: string) {
  // Fits panels and layout entries alike, as both carry the id. An unknown id removes nothing, but
  // the layouts are still compacted, so gaps they already had close.
  const isOther = (entry: { instanceId: string }) => entry.instanceId !== instanceId
  const panels = dashboard.panels.filter(isOther)
  return changeLayouts({ ...dashboard, panels }, (items) =>
    compactLayoutUpward(items.filter(isOther)),
  )
}

/**
 * The step receives the breakpoint as well, because a new panel has another size in each grid.
 */
function changeLayouts(
  dashboard: Dashboard,
  change: (items: DashboardLayoutItem[], breakpoint: DashboardBreakpoint) => DashboardLayoutItem[],
) {
  const { wide, compact, stacked } = dashboard.layouts
  const layouts = {
    wide: change(wide, 'wide'),
    compact: change(compact, 'compact'),
    stacked: change(stacked, 'stacked'),
  }
  return dashboardSchema.parse({ ...dashboard, layouts })
}

/** The id of a panel whose type stands only once on the dashboard. */
export function todayPanelInstanceId(panelType: DashboardPanelType) {
  return `today-${panelType}`
}

/**
 * The configuration matters only for value panels, and an invalid one throws there. With
 * 'time-returned' and 'trend' the id becomes 'today-value-metric-time-returned-trend'.
 */
export function newPanelInstanceId(
  dashboard: Dashboard,
  panelType: DashboardPanelType,
  configuration: unknown,
) {
  if (panelType !== 'value-metric') return todayPanelInstanceId(panelType)
  const { metricId, presentation } = valueMetricPanelConfigSchema.parse(configuration)
  const base = `${todayPanelInstanceId(panelType)}-${metricId}-${presentation}`
  const taken = new Set(dashboard.panels.map(({ instanceId }) => instanceId))
  let instanceId = base
  // Takes the lowest free number, so the number of a removed panel is used again: with the plain
  // id and 3 taken, the result ends in 2.
  for (let number = 2; taken.has(instanceId); number++) instanceId = `${base}-${number}`
  return instanceId
}

export function defaultPanelWidth(
  panelType: DashboardPanelType,
  breakpoint: DashboardBreakpoint,
): number {
  if (panelType === 'linkedin-content-pulse') return DashboardColumns[breakpoint]
  // Borrows the size of the email panel, which has a default place: 6 columns in the wide grid.
  if (panelType === 'linkedin-messages') return defaultPanelWidth('email', breakpoint)
  // The empty array stands in for a missing place, which leaves the width undefined and lets the
  // fallback below apply: 4 columns in the wide grid, the full width in the others.
  const [, , width] = defaultPlaces[breakpoint][todayPanelInstanceId(panelType)] ?? []
  return width ?? (breakpoint === 'wide' ? 4 : DashboardColumns[breakpoint])
}

export function defaultPanelHeight(
  panelType: DashboardPanelType,
  breakpoint: DashboardBreakpoint,
): number {
  if (panelType === 'linkedin-content-pulse') return 14
  if (panelType === 'linkedin-messages') return defaultPanelHeight('email', breakpoint)
  // Has no default place, so without this line it would get its minimum height of 5.
  if (panelType === 'recent-changes') return 7
  const [, , , height] = defaultPlaces[breakpoint][todayPanelInstanceId(panelType)] ?? []
  return height ?? PanelSizeLimits[panelType].minHeight
}

/** The layout with a new panel below all others. */
export function appendPanelLayout(
  items: readonly DashboardLayoutItem[],
  instanceId: string,
  panelType: DashboardPanelType,
  breakpoint: DashboardBreakpoint,
): DashboardLayoutItem[] {
  // The width is first capped at the columns of the grid and then raised to the minimum of the
  // panel type.
  const width = Math.min(defaultPanelWidth(panelType, breakpoint), DashboardColumns[breakpoint])
  // The row is the lowest edge of all items, not that of the last one, so nothing can overlap the
  // new panel even if there was room beside another. The 0 covers an empty layout, where the
  // maximum of nothing would be minus infinity.
  const place = {
    instanceId,
    x: 0,
    y: Math.max(0, ...items.map(({ y, h }) => y + h)),
    w: Math.max(width, PanelSizeLimits[panelType].minWidth[breakpoint]),
    h: defaultPanelHeight(panelType, breakpoint),
  }
  return [...items, place]
}

/**
 * Orders by row, then column, and by id last, so the result does not depend on the order of the
 * input, which stays unchanged.
 */
export function sortLayoutItems(items: readonly DashboardLayoutItem[]) {
  return items.toSorted(
    (a, b) => a.y - b.y || a.x - b.x || a.instanceId.localeCompare(b.instanceId),
  )
}

/** Moves every item up until it touches one above it. */
export function compactLayoutUpward(items: readonly DashboardLayoutItem[]) {
  const placed: DashboardLayoutItem[] = []
  // Going from top to bottom means that whatever can hold an item has already found its final row.
  for (const item of sortLayoutItems(items)) {
    // Each edge is the bottom of an item in the same columns, and the lowest one holds: bottoms at
    // 2 and 4 put an item from row 20 on row 4. The minimum keeps an item from being pushed down
    // when the input overlaps.
    const edges = placed
      .filter((other) => layoutItemsShareColumns(other, item))
      .map((other) => Math.min(item.y, other.y + other.h))
    placed.push({ ...item, y: Math.max(0, ...edges) })
  }
  // Moving can change the order, so it is sorted again: an item from row 9 with free columns above
  // goes to row 0, ahead of one that stays at row 5.
  return sortLayoutItems(placed)
}
