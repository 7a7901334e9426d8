/*
 * Each change to a dashboard's layout is worked out here as a new dashboard, from a step, a
 * preset, a drag or a pulled edge. The order of a layout's items is their priority: whoever comes
 * first is placed first and the later ones give way. Changes to one panel go through changePanel,
 * which puts that panel first, while a drag chooses the order itself. Both end in
 * replaceBreakpointLayout, which normalises the one layout concerned, keeps the others and has the
 * schema parse the result. Callers may therefore pass fractions or values out of range.
 */
import {
  type Dashboard,
  type DashboardBreakpoint,
  DashboardColumns,
  type DashboardLayoutItem,
  type DashboardPanel,
  type DashboardPanelType,
  dashboardSchema,
  layoutItemsOverlap,
  layoutItemsShareColumns,
  PanelSizeLimits,
} from '../../../../shared/records/dashboard.ts'
import {
  compactLayoutUpward,
  copyDashboard,
  defaultPanelHeight,
} from '../../../../shared/records/dashboardLayout.ts'

export type WidthPreset = keyof typeof divisors
export type HeightPreset = 'compact' | 'standard' | 'tall'
export type PanelStep = keyof typeof steps

/**
 * The limits of one panel type at one breakpoint, in columns and rows.
 */
interface StepLimits {
  columns: number
  minWidth: number
  minHeight: number
  maxHeight: number
}
/**
 * Only the fields that a change touches; changePanel lays them over the item.
 */
type Change = Partial<DashboardLayoutItem>

const divisors = { full: 1, half: 2, third: 3, quarter: 4 }

/** What the arrow keys and the buttons do to the place of a panel. */
const steps = {
  left: ({ x }): Change => ({ x: Math.max(0, x - 1) }),
  right: ({ x, w }, { columns }): Change => ({ x: Math.min(columns - w, x + 1) }),
  up: ({ y }): Change => ({ y: Math.max(0, y - 0.5) }),
  down: ({ y }): Change => ({ y: y + 0.5 }),
  narrower: ({ w }, { minWidth }): Change => ({ w: Math.max(minWidth, w - 1) }),
  // At the right edge the panel grows to the left instead: with 12 columns, x 6 and w 6 become x 5
  // and w 7.
  wider({ x, w }, { columns }): Change {
    const width = Math.min(columns, w + 1)
    return { w: width, x: Math.min(x, columns - width) }
  },
  shorter: ({ h }, { minHeight }): Change => ({ h: Math.max(minHeight, h - 0.5) }),
  taller: ({ h }, { maxHeight }): Change => ({ h: Math.min(maxHeight, h + 0.5) }),
} satisfies Record<string, (item: DashboardLayoutItem, limits: StepLimits) => Change>

/**
 * Makes a layout of items as they were dragged or stepped: those that come first keep their places,
 * the others give way downwards, and then all move up as far as they can.
 */
export function normalizeDashboardLayout(
  items: readonly DashboardLayoutItem[],
  panels: readonly DashboardPanel[],
  breakpoint: DashboardBreakpoint,
) {
  const typeOf = new Map(panels.map(({ instanceId, panelType }) => [instanceId, panelType]))
  const placed: DashboardLayoutItem[] = []
  for (const { instanceId, ...wanted } of items) {
    const panelType = typeOf.get(instanceId)
    // Items whose panel is not on the dashboard drop out of the layout.
    if (!panelType) continue
    const { columns, minWidth, minHeight, maxHeight } = limitsOf(panelType, breakpoint)
    // The width is settled before x, because the greatest x depends on it.
    const w = between(minWidth, Math.round(wanted.w), columns)
    const item = {
      instanceId,
      x: between(0, Math.round(wanted.x), columns - w),
      y: Math.max(0, roundToHalf(wanted.y)),
      w,
      h: between(minHeight, roundToHalf(wanted.h), maxHeight),
    }
    // Moving below one panel can land the item on another, so the check runs again until nothing
    // overlaps. It ends because y only grows and the placed items are finite in number.
    for (;;) {
      const inTheWay = placed.filter((other) => layoutItemsOverlap(item, other))
      if (inTheWay.length === 0) break
      item.y = Math.max(...inTheWay.map(({ y, h }) => y + h))
    }
    placed.push(item)
  }
  // Without this, the gaps left by pushing panels down would stay.
  return compactLayoutUpward(placed)
}

export function replaceBreakpointLayout(
  dashboard: Dashboard,
  breakpoint: DashboardBreakpoint,
  items: readonly DashboardLayoutItem[],
) {
  // Limits are looked up by the dashboard's own panels, so a panel must be among them before its
  // item can be placed.
  const layout = normalizeDashboardLayout(items, dashboard.panels, breakpoint)
  return dashboardSchema.parse({
    ...dashboard,
    layouts: { ...dashboard.layouts, [breakpoint]: layout },
  })
}

/** One step of a panel; the others give way. */
export function moveDashboardPanel(
  dashboard: Dashboard,
  breakpoint: DashboardBreakpoint,
  instanceId: string,
  step: PanelStep,
): Dashboard {
  if (step === 'down') {
    // By itself a panel falls back up at once: it gets down when the one beneath it goes up.
    const beneath = panelBeneath(dashboard.layouts[breakpoint], instanceId)
    // The second call steps up, so it goes no deeper. With tasks at 7 to 19 and email at 19, email
    // asks for 18.5, is placed first and pushes tasks below it; moving up then leaves email at 7
    // and tasks at 19. With nothing beneath, the layout stays.
    return beneath
      ? moveDashboardPanel(dashboard, breakpoint, beneath.instanceId, 'up')
      : copyDashboard(dashboard)
  }
  return changePanel(dashboard, breakpoint, instanceId, steps[step])
}

/** The columns of a preset; null when the panel can't have that width here. */
export function widthPresetColumns(
  panelType: DashboardPanelType,
  breakpoint: DashboardBreakpoint,
  preset: WidthPreset,
) {
  const { columns, minWidth } = limitsOf(panelType, breakpoint)
  // Only whole columns count: a quarter of 6 columns would be 1.5, so there is no such preset
  // there.
  const width = columns / divisors[preset]
  return Number.isInteger(width) && width >= minWidth ? width : null
}

export function applyWidthPreset(
  dashboard: Dashboard,
  breakpoint: DashboardBreakpoint,
  instanceId: string,
  preset: WidthPreset,
) {
  const panel = dashboard.panels.find((panel) => panel.instanceId === instanceId)
  const width = panel && widthPresetColumns(panel.panelType, breakpoint, preset)
  // An unknown panel and a width it can't have both leave the layout as it is.
  if (!width) return copyDashboard(dashboard)
  return changePanel(dashboard, breakpoint, instanceId, ({ x }, { columns }) => ({
    w: width,
    x: Math.min(x, columns - width),
  }))
}

export function presetPanelHeight(
  panelType: DashboardPanelType,
  breakpoint: DashboardBreakpoint,
  preset: HeightPreset,
) {
  const { minHeight, maxHeight } = PanelSizeLimits[panelType]
  const standard = defaultPanelHeight(panelType, breakpoint)
  if (preset === 'compact') return minHeight
  if (preset === 'standard') return standard
  // Standard heights below 6 gain 6 rows, greater ones double: 5 gives 11 and 12 gives 24, unless
  // the maximum is lower.
  return Math.min(maxHeight, Math.max(standard * 2, standard + 6))
}

export function setPanelHeight(
  dashboard: Dashboard,
  breakpoint: DashboardBreakpoint,
  instanceId: string,
  height: number,
) {
  // Any number may be passed; rounding and limits are applied when the layout is normalised.
  return changePanel(dashboard, breakpoint, instanceId, () => ({ h: height }))
}

/**
 * A panel as the pointer holds it. It changes places with another one when half of that is passed:
 * sooner, the two would jump to and fro under the pointer.
 */
export function dragDashboardPanel(
  dashboard: Dashboard,
  breakpoint: DashboardBreakpoint,
  { instanceId, x, y }: Pick<DashboardLayoutItem, 'instanceId' | 'x' | 'y'>,
) {
  const items = dashboard.layouts[breakpoint]
  const item = items.find((item) => item.instanceId === instanceId)
  if (!item) return copyDashboard(dashboard)
  // The lower edge before the drag, which tells the panels that were beneath from those that were
  // above or beside.
  const bottom = item.y + item.h
  // Panels that were beneath are passed by the dragged panel's lower edge, the others by its upper
  // edge. Against a middle at 13, a panel 7 high passes at y 6.5, but not at y 6, where its edge
  // only touches 13.
  const passed = items.filter(
    (other) => other !== item && other.y + other.h / 2 < (other.y >= bottom ? y + item.h : y),
  )
  const others = items.filter((other) => other !== item && !passed.includes(other))
  // Passed panels are placed first and so keep their places; the dragged one settles around them,
  // and the rest give way to it. Items within each group keep their order.
  return replaceBreakpointLayout(dashboard, breakpoint, [...passed, { ...item, x, y }, ...others])
}

/** A panel whose edge the pointer holds. */
export function sizeDashboardPanel(
  dashboard: Dashboard,
  breakpoint: DashboardBreakpoint,
  { instanceId, w, h }: Pick<DashboardLayoutItem, 'instanceId' | 'w' | 'h'>,
) {
  return changePanel(dashboard, breakpoint, instanceId, () => ({ w, h }))
}

/**
 * The rest keep their order, and an id that isn't found changes nothing.
 */
export function moveItemFirst(items: readonly DashboardLayoutItem[], instanceId: string) {
  const isFirst = (item: DashboardLayoutItem) => item.instanceId === instanceId
  return [...items.filter(isFirst), ...items.filter((item) => !isFirst(item))]
}

function changePanel(
  dashboard: Dashboard,
  breakpoint: DashboardBreakpoint,
  instanceId: string,
  change: (item: DashboardLayoutItem, limits: StepLimits) => Change,
) {
  const panel = dashboard.panels.find((panel) => panel.instanceId === instanceId)
  if (!panel) return copyDashboard(dashboard)
  const limits = limitsOf(panel.panelType, breakpoint)
  // The change sees the item as stored, not yet rounded or limited again.
  const items = dashboard.layouts[breakpoint].map((item) =>
    item.instanceId === instanceId ? { ...item, ...change(item, limits) } : item,
  )
  // Placed first, the changed panel gets the place it asks for, and its neighbours move. In second
  // place it would be pushed away by them.
  return replaceBreakpointLayout(dashboard, breakpoint, moveItemFirst(items, instanceId))
}

/**
 * The nearest panel that starts at or below the lower edge and shares a column; of two at the same
 * height, the left one.
 */
function panelBeneath(items: readonly DashboardLayoutItem[], instanceId: string) {
  const panel = items.find((item) => item.instanceId === instanceId)
  if (!panel) return undefined
  return items
    .filter((item) => layoutItemsShareColumns(item, panel) && item.y >= panel.y + panel.h)
    .toSorted((a, b) => a.y - b.y || a.x - b.x)[0]
}

/**
 * Least widths differ by breakpoint, while heights have the same limits on all of them.
 */
function limitsOf(panelType: DashboardPanelType, breakpoint: DashboardBreakpoint): StepLimits {
  const { minWidth, minHeight, maxHeight } = PanelSizeLimits[panelType]
  return {
    columns: DashboardColumns[breakpoint],
    minWidth: minWidth[breakpoint],
    minHeight,
    maxHeight,
  }
}

/**
 * If least exceeds most, most wins, so a panel never becomes wider than the grid.
 */
export const between = (least: number, value: number, most: number) =>
  Math.min(most, Math.max(least, value))

const roundToHalf = (value: number) => Math.round(value * 2) / 2
