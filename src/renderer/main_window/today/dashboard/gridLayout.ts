import {
  type Dashboard,
  type DashboardBreakpoint,
  DashboardColumns,
  type DashboardLayoutItem,
} from '../../../../shared/records/dashboard.ts'
import {
  compactLayoutUpward,
  defaultDashboard,
} from '../../../../shared/records/dashboardLayout.ts'
import { isSameDashboard } from './DashboardEditor.ts'

/** In pixels. */
export const rowHeight = 44
export const gap = 12

const emptyPanelHeight = 4

export const panelHeightPixels = (height: number) => height * rowHeight - gap

export function dashboardBreakpointForWidth(width: number): DashboardBreakpoint {
  if (width >= 900) return 'wide'
  return width >= 640 ? 'compact' : 'stacked'
}

/**
 * Where the panels are drawn. On a dashboard that nobody has arranged, those with nothing to show are
 * low; what is stored stays as it is.
 */
export function gridLayout(
  dashboard: Dashboard,
  breakpoint: DashboardBreakpoint,
  isCustomizing: boolean,
  emptyPanels: ReadonlySet<string>,
) {
  const items = dashboard.layouts[breakpoint]
  if (isCustomizing || emptyPanels.size === 0) return items
  if (!isSameDashboard(dashboard, defaultDashboard())) return items
  return compactLayoutUpward(
    items.map((item) =>
      emptyPanels.has(item.instanceId) ? { ...item, h: emptyPanelHeight } : item,
    ),
  )
}

/** The place of a panel on the page; while it is dragged, also between columns and rows. */
export function gridPlace(
  { x, y, w, h }: Omit<DashboardLayoutItem, 'instanceId'>,
  breakpoint: DashboardBreakpoint,
) {
  const columns = DashboardColumns[breakpoint]
  const across = (count: number) => `(100% + ${gap}px) * ${count / columns}`
  return {
    left: `calc(${across(x)})`,
    width: `calc(${across(w)} - ${gap}px)`,
    top: `${y * rowHeight}px`,
    height: `${panelHeightPixels(h)}px`,
  }
}
