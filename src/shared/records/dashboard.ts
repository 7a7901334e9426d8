/*
 * Defines what a valid dashboard is: its panels, the grid of each breakpoint, the size limits and
 * the rules that tie panels to places. The schemas check the shape of the values, then a
 * refinement hands panels and layouts to one validator, which looks at ids and types first and at
 * each breakpoint afterwards. The validator reports through a callback and does not throw, so a
 * single pass can collect several faults, each with the path to its place.
 */
import * as z from 'zod'
import { valueMetricIdSchema, valuePeriodSchema, valuePresentationSchema } from './valueMetrics.ts'

const dashboardBreakpointSchema = z.enum(['wide', 'compact', 'stacked'])
export type DashboardBreakpoint = z.infer<typeof dashboardBreakpointSchema>

/**
 * The satisfies clause makes the compiler demand a column count for each breakpoint, while the
 * numbers keep their literal types.
 */
export const DashboardColumns = {
  wide: 12,
  compact: 6,
  stacked: 1,
} as const satisfies Record<DashboardBreakpoint, number>

/** In the order in which the user is offered them. */
export const dashboardPanelTypeSchema = z.enum([
  'linkedin-content-pulse',
  'linkedin-messages',
  'up-next',
  'email',
  'memory-overview',
  'tasks',
  'active-projects',
  'recent-changes',
  'memory-health',
  'maintenance-attention',
  'value-metric',
  'ai-usage',
])
export type DashboardPanelType = z.infer<typeof dashboardPanelTypeSchema>

interface SizeLimits {
  /** In columns. */
  minWidth: Record<DashboardBreakpoint, number>
  /** In rows. */
  minHeight: number
  maxHeight: number
}

/**
 * The stacked grid has a single column, so its minimum width can only be 1. For example,
 * sizeLimits(4, 3, 10) asks for at least 4 of 12 columns, 3 of 6 columns, and 10 to 64 rows.
 */
const sizeLimits = (wide: number, compact: number, minHeight: number): SizeLimits => ({
  minWidth: { wide, compact, stacked: 1 },
  minHeight,
  maxHeight: 64,
})

export const PanelSizeLimits: Readonly<Record<DashboardPanelType, SizeLimits>> = {
  'linkedin-content-pulse': sizeLimits(4, 3, 10),
  'linkedin-messages': sizeLimits(4, 3, 6),
  'up-next': sizeLimits(4, 3, 5),
  email: sizeLimits(4, 3, 6),
  'memory-overview': sizeLimits(4, 3, 4),
  tasks: sizeLimits(4, 3, 6),
  'active-projects': sizeLimits(4, 3, 7),
  'recent-changes': sizeLimits(4, 3, 5),
  'memory-health': sizeLimits(3, 2, 4),
  'maintenance-attention': sizeLimits(4, 3, 5),
  'value-metric': sizeLimits(3, 3, 5),
  'ai-usage': sizeLimits(3, 2, 4),
}

export const valueMetricPanelConfigSchema = z.strictObject({
  metricId: valueMetricIdSchema,
  presentation: valuePresentationSchema,
  period: valuePeriodSchema,
})
export type ValueMetricPanelConfig = z.infer<typeof valueMetricPanelConfigSchema>

const instanceIdSchema = z.string().min(1).max(120)

/**
 * The panel type selects the branch, so it may belong to only one of them; that is why the first
 * excludes 'value-metric'. The strict empty configuration then refuses a setting such as a period
 * on a tasks panel.
 */
export const dashboardPanelSchema = z.discriminatedUnion('panelType', [
  z.strictObject({
    instanceId: instanceIdSchema,
    panelType: dashboardPanelTypeSchema.exclude(['value-metric']),
    configuration: z.strictObject({}),
  }),
  z.strictObject({
    instanceId: instanceIdSchema,
    panelType: z.literal('value-metric'),
    configuration: valueMetricPanelConfigSchema,
  }),
])
export type DashboardPanel = z.infer<typeof dashboardPanelSchema>

/** The place of a panel, in columns across and in half rows down. */
const dashboardLayoutItemSchema = z.strictObject({
  instanceId: instanceIdSchema,
  x: z.int().min(0),
  y: z.number().min(0).multipleOf(0.5),
  w: z.int().positive(),
  h: z.number().positive().multipleOf(0.5),
})
export type DashboardLayoutItem = z.infer<typeof dashboardLayoutItemSchema>

const layoutSchema = z.array(dashboardLayoutItemSchema)

/**
 * Limits the schema and also the adding of panels, which checks it beforehand to give a readable
 * message.
 */
export const mostDashboardPanels = 24

/** The Today dashboard of a workspace: each panel has one place at every breakpoint. */
export const dashboardSchema = z
  .strictObject({
    schemaVersion: z.literal(2),
    dashboardId: z.literal('today'),
    panels: z.array(dashboardPanelSchema).max(mostDashboardPanels),
    layouts: z.strictObject({ wide: layoutSchema, compact: layoutSchema, stacked: layoutSchema }),
  })
  .superRefine((dashboard, context) =>
    validateDashboardLayout(dashboard, (issue) => context.addIssue({ code: 'custom', ...issue })),
  )
export type Dashboard = z.infer<typeof dashboardSchema>

type AddIssue = (issue: { message: string; path: (string | number)[] }) => void

export function validateDashboardLayout(
  { panels, layouts }: Pick<Dashboard, 'panels' | 'layouts'>,
  addIssue: AddIssue,
) {
  // A map keeps one entry per id, so fewer entries than panels means that an id is repeated.
  const typeOf = new Map(panels.map(({ instanceId, panelType }) => [instanceId, panelType]))
  if (typeOf.size < panels.length) {
    addIssue({ message: 'Dashboard panel instance IDs must be unique', path: ['panels'] })
  }

  const types = new Set<DashboardPanelType>()
  for (const [index, { panelType }] of panels.entries()) {
    // Value panels may repeat, as each can show another metric. Of any other type the first passes
    // and each later one is reported at its own index.
    if (panelType !== 'value-metric' && types.has(panelType)) {
      addIssue({
        message: 'Dashboard panel types cannot be duplicated',
        path: ['panels', index, 'panelType'],
      })
    }
    types.add(panelType)
  }

  for (const breakpoint of dashboardBreakpointSchema.options) {
    validateBreakpoint(breakpoint, layouts[breakpoint], typeOf, addIssue)
  }
}

/**
 * Checks each entry by itself, then the set of entries against the panels, then the entries in
 * pairs.
 */
function validateBreakpoint(
  breakpoint: DashboardBreakpoint,
  items: readonly DashboardLayoutItem[],
  typeOf: ReadonlyMap<string, DashboardPanelType>,
  addIssue: AddIssue,
) {
  const addItemIssue = (message: string, ...path: (string | number)[]) =>
    addIssue({ message, path: ['layouts', breakpoint, ...path] })

  const placed = new Set<string>()
  for (const [index, { instanceId, x, w, h }] of items.entries()) {
    if (placed.has(instanceId)) {
      addItemIssue('Dashboard layout entries must be unique', index, 'instanceId')
    }
    placed.add(instanceId)

    const panelType = typeOf.get(instanceId)
    // Without a known type there are no size limits to look up, so the rest of the checks are
    // skipped for this entry.
    if (!panelType) {
      addItemIssue('Dashboard layout references an unknown panel', index, 'instanceId')
      continue
    }
    const { minWidth, minHeight, maxHeight } = PanelSizeLimits[panelType]
    // Columns count from 0, so x 0 with width 12 just fits the wide grid, while x 1 gives 13 and
    // is refused.
    if (x + w > DashboardColumns[breakpoint]) {
      addItemIssue('Dashboard panel exceeds the breakpoint width', index)
    }
    if (w < minWidth[breakpoint]) {
      addItemIssue('Dashboard panel is narrower than its minimum width', index, 'w')
    }
    if (h < minHeight || h > maxHeight) {
      addItemIssue('Dashboard panel height is outside its allowed range', index, 'h')
    }
  }

  // Equal sizes are not enough: with one of seven ids swapped for an unknown one, both sides still
  // count seven. The second test catches that.
  if (placed.size !== typeOf.size || [...placed].some((instanceId) => !typeOf.has(instanceId))) {
    addItemIssue('Every dashboard panel must have one layout entry')
  }

  // Starting behind the earlier entry visits each pair once, 276 pairs for 24 entries. The later
  // entry gets the blame, once for each one it overlaps.
  for (const [earlier, item] of items.entries()) {
    for (let later = earlier + 1; later < items.length; later++) {
      if (layoutItemsOverlap(item, items[later]!)) {
        addItemIssue('Dashboard panels cannot overlap', later)
      }
    }
  }
}

/** Items that only touch do not overlap. */
export function layoutItemsOverlap(a: DashboardLayoutItem, b: DashboardLayoutItem) {
  // With one item in rows 0 to 5 and the next starting at 5, the test 5 < 5 is false, so they may
  // stand directly on each other.
  return layoutItemsShareColumns(a, b) && a.y < b.y + b.h && b.y < a.y + a.h
}

/**
 * Ignores rows, which lets the upward compaction ask what could hold an item at any height. Widths
 * of 4 at x 0 and x 2 share two columns; widths of 6 at x 0 and x 6 share none.
 */
export function layoutItemsShareColumns(a: DashboardLayoutItem, b: DashboardLayoutItem) {
  return a.x < b.x + b.w && b.x < a.x + a.w
}
