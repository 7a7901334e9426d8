/*
 * Turns the dashboard's panels into placed, editable cards. The measured width picks a breakpoint,
 * gridLayout gives an item with x, y, w and h for each panel, and gridPlace turns that item into
 * the inline style of its wrapper. Changes don't touch local state: grips, size choices and
 * removals go to the editor, and the result comes back as a new dashboard prop. The local state is
 * which panels reported themselves empty, which feeds the layout, and the order of the elements,
 * which is frozen while customizing.
 */
import { useCallback, useEffect, useMemo, useState } from 'react'
import { useNavigate } from 'react-router'
import type { Dashboard, DashboardPanel } from '../../../../shared/records/dashboard.ts'
import { removeDashboardPanel } from '../../../../shared/records/dashboardLayout.ts'
import { useAppStore } from '../../shell/state/AppStore.ts'
import type { DashboardEditor } from './DashboardEditor.ts'
import styles from './DashboardGrid.module.css'
import { DashboardPanelFrame } from './DashboardPanelFrame.tsx'
import {
  applyWidthPreset,
  moveDashboardPanel,
  presetPanelHeight,
  setPanelHeight,
} from './dashboardSteps.ts'
import { dashboardBreakpointForWidth, gridLayout, gridPlace } from './gridLayout.ts'
import { PanelCatalog } from './PanelCatalog.ts'
import { type PanelSize, PanelSizePopover } from './PanelSizePopover.tsx'
import { ResizeHandles } from './ResizeHandles.tsx'
import { stepByKey } from './stepByKey.ts'
import { useGridWidth } from './useGridWidth.ts'
import { type Grip, usePointerHold } from './usePointerHold.ts'

interface Props {
  dashboard: Dashboard
  editor: DashboardEditor
}

/** The panels at their places, which the user can change while customizing. */
export function DashboardGrid({ dashboard, editor }: Props) {
  const { isCustomizing, hold } = editor.use()
  const { grid, setGrid, width } = useGridWidth()
  const breakpoint = dashboardBreakpointForWidth(width)
  const { emptyPanels, reportEmpty } = useEmptyPanels()
  const context = usePanelContext()
  const { held, takeUp } = usePointerHold(editor, breakpoint, width)
  // The dashboard is handed over only during a hold by keys, so pointer drags and ordinary updates
  // don't scroll the page.
  useHeldInSight(grid, hold?.by === 'keys' ? dashboard : null)

  const items = new Map(
    gridLayout(dashboard, breakpoint, isCustomizing, emptyPanels).map((item) => [
      item.instanceId,
      item,
    ]),
  )
  // The lowest edge of all items, in grid rows: items at y 0 with h 4 and y 4 with h 3 give 7. The
  // leading 0 covers a dashboard without items, where Math.max would return -Infinity.
  const bottom = Math.max(0, ...[...items.values()].map(({ y, h }) => y + h))
  const panels = useReadingOrder(dashboard, [...items.keys()], isCustomizing)

  // One grip serves both ways of input, so pointer and keys act on the same panel and edges.
  const handleOf = (grip: Grip) => ({
    onPointerDown: (event: React.PointerEvent<HTMLElement>) => takeUp(event, grip),
    onKeyDown: (event: React.KeyboardEvent) => stepByKey(event, editor, breakpoint, grip),
  })
  // A size has exactly one of the three keys, and the one present picks the step. A height preset
  // becomes rows first, since that depends on the panel's type and the breakpoint.
  const resize = ({ instanceId, panelType }: DashboardPanel, size: PanelSize) =>
    editor.change((dashboard) => {
      if ('width' in size) return applyWidthPreset(dashboard, breakpoint, instanceId, size.width)
      if ('step' in size) return moveDashboardPanel(dashboard, breakpoint, instanceId, size.step)
      const height = presetPanelHeight(panelType, breakpoint, size.height)
      return setPanelHeight(dashboard, breakpoint, instanceId, height)
    }, `${PanelCatalog[panelType].name} resized.`)

  // The container's height comes from an imagined item that spans from row 0 to the bottom, so it
  // follows the same measures as the panels. During a pointer hold the panel is drawn at its held
  // place, while the target marks the place that the layout has for it.
  return (
    <div
      ref={setGrid}
      className={styles.grid}
      style={{ height: gridPlace({ x: 0, y: 0, w: 1, h: bottom }, breakpoint).height }}
      data-held={hold?.by}
    >
      {held && items.has(held.instanceId) && (
        <div className={styles.target} style={gridPlace(items.get(held.instanceId)!, breakpoint)} />
      )}
      {panels.map((panel) => {
        const { instanceId, panelType } = panel
        const definition = PanelCatalog[panelType]
        const { name } = definition
        // Relies on gridLayout returning an item for each panel of the dashboard, empty ones
        // included.
        const item = items.get(instanceId)!
        const isHeld = held?.instanceId === instanceId
        return (
          <div
            key={instanceId}
            className={styles.place}
            style={gridPlace(isHeld ? held : item, breakpoint)}
            data-free={isHeld || undefined}
          >
            <DashboardPanelFrame
              instanceId={instanceId}
              panelType={panelType}
              definition={definition}
              distinction={definition.distinction?.(panel)}
              customizing={
                isCustomizing
                  ? {
                      isMoving: hold?.instanceId === instanceId && hold.kind === 'move',
                      moveHandle: handleOf({ kind: 'move', item, name }),
                      resizeHandles: (
                        <ResizeHandles
                          name={name}
                          isStacked={breakpoint === 'stacked'}
                          handleOf={(edges) => handleOf({ kind: 'resize', item, name, edges })}
                        />
                      ),
                      sizeControl: (
                        <PanelSizePopover
                          name={name}
                          panelType={panelType}
                          breakpoint={breakpoint}
                          item={item}
                          onResize={(size) => resize(panel, size)}
                        />
                      ),
                      onRemove: () =>
                        editor.remove(
                          (dashboard) => removeDashboardPanel(dashboard, instanceId),
                          name,
                        ),
                    }
                  : null
              }
              onAction={context.navigate}
              onCompact={reportEmpty}
            >
              {definition.render(context, panel)}
            </DashboardPanelFrame>
          </div>
        )
      })}
    </div>
  )
}

function usePanelContext() {
  const navigate = useNavigate()
  // The same object is kept until navigate changes, so panels don't get a new context with each
  // render. The select action is read once from the store, without subscribing to it.
  return useMemo(
    () => ({
      onSelectDocument: useAppStore.getState().select,
      navigate: (path: string) => void navigate(path),
    }),
    [navigate],
  )
}

/** The panels whose content has nothing to show. */
function useEmptyPanels() {
  const [emptyPanels, setEmptyPanels] = useState<ReadonlySet<string>>(new Set())
  // Its identity never changes, which matters because the panel frames build their context value
  // from it.
  const reportEmpty = useCallback(
    (instanceId: string, isEmpty: boolean) =>
      setEmptyPanels((known) => {
        // Returning the same set tells React that nothing changed, so a repeated report doesn't
        // lay out the grid anew.
        if (known.has(instanceId) === isEmpty) return known
        // A copy is needed, as React compares state by identity and would miss a change made in
        // place.
        const next = new Set(known)
        if (isEmpty) next.add(instanceId)
        else next.delete(instanceId)
        return next
      }),
    [],
  )
  return { emptyPanels, reportEmpty }
}

/**
 * The panels as they are read. While the user arranges them they keep their order in the document: the
 * browser would take the focus from a handle whose panel is put elsewhere.
 */
function useReadingOrder(dashboard: Dashboard, ids: string[], isKept: boolean) {
  const [kept, setKept] = useState<readonly string[] | null>(null)
  // Set during render, so React renders again before the children see the old order. It settles at
  // once: when customizing begins, kept is null and takes the ids; in the next render both sides
  // are true. When it ends, kept returns to null.
  if (isKept !== (kept !== null)) setKept(isKept ? ids : null)
  const order = kept ?? ids
  const place = new Map(order.map((id, index) => [id, index]))
  // A panel added meanwhile isn't in the kept order and goes last: with three kept ids its place
  // is 3, after index 2. Several new ones tie and stay as they are in the dashboard, since the
  // sort is stable. It sorts a copy, not the dashboard's own array.
  return dashboard.panels.toSorted(
    (a, b) => (place.get(a.instanceId) ?? order.length) - (place.get(b.instanceId) ?? order.length),
  )
}

/** Steps by key may lead a panel out of sight. */
function useHeldInSight(grid: HTMLElement | null, dashboard: Dashboard | null) {
  // Runs again with each new dashboard, that is after a step has been drawn. Focus outside the
  // grid is left alone.
  useEffect(() => {
    const { activeElement } = document
    if (dashboard && grid?.contains(activeElement))
      activeElement?.scrollIntoView({ block: 'nearest' })
  }, [grid, dashboard])
}
