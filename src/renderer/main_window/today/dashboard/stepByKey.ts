/*
 * Key presses on a panel's handle become steps here, in two phases. Enter or space takes the panel
 * up as a hold by keys; from then on arrows change the dashboard through moveDashboardPanel and
 * show it as held, until Enter releases it or Escape cancels. Each stage passes the editor a
 * sentence to tell.
 */
import type { KeyboardEvent } from 'react'
import type { DashboardBreakpoint } from '../../../../shared/records/dashboard.ts'
import type { DashboardEditor } from './DashboardEditor.ts'
import { moveDashboardPanel, type PanelStep } from './dashboardSteps.ts'
import type { Grip } from './usePointerHold.ts'

const steps: Record<Grip['kind'], Record<string, PanelStep>> = {
  move: { ArrowLeft: 'left', ArrowRight: 'right', ArrowUp: 'up', ArrowDown: 'down' },
  resize: {
    ArrowLeft: 'narrower',
    ArrowRight: 'wider',
    ArrowUp: 'shorter',
    ArrowDown: 'taller',
  },
}

/** The keys on a handle: one takes its panel up, the arrows lead it on, another one puts it down. */
export function stepByKey(
  event: KeyboardEvent,
  editor: DashboardEditor,
  breakpoint: DashboardBreakpoint,
  { kind, item: { instanceId }, name, edges = 'both' }: Grip,
) {
  const { hold } = editor.use.getState()
  // While the pointer holds a panel, keys must not change the same draft.
  if (hold?.by === 'pointer') return
  // A hold of another kind or panel doesn't count, so here the key can only take up.
  const isHeld = hold?.kind === kind && hold.instanceId === instanceId
  const act = isHeld ? actionOfKey(event.key) : takeUpWith(event.key)
  // Keys without a meaning here, such as Tab, keep their usual effect.
  if (!act) return
  event.preventDefault()
  event.stopPropagation()
  act()

  function takeUpWith(key: string) {
    if (key !== 'Enter' && key !== ' ') return undefined
    return () => {
      editor.hold({ kind, instanceId, by: 'keys' })
      editor.tell(`${name} ${kind} mode. Use arrow keys, Enter to commit, or Escape to cancel.`)
    }
  }

  function actionOfKey(key: string) {
    if (key === 'Escape') return () => editor.cancelHold(`${name} ${kind} cancelled.`)
    if (key === 'Enter') {
      const unchanged = `${kind === 'move' ? 'Move' : 'Resize'} unchanged.`
      return () => editor.release(`${name} ${kind} committed.`, unchanged)
    }
    const step = steps[kind][key]
    const isAcross = key === 'ArrowLeft' || key === 'ArrowRight'
    // A handle for the height alone ignores left and right, and one for the width alone ignores up
    // and down.
    if (!step || edges === (isAcross ? 'height' : 'width')) return undefined
    return () => takeStep(step)
  }

  function takeStep(step: PanelStep) {
    const { present } = editor
    if (!present) return
    const next = moveDashboardPanel(present, breakpoint, instanceId, step)
    // Read back from the new layout, so that the place told is the one reached after limits and
    // giving way; columns and rows are told from 1.
    const { x, y, w, h } = next.layouts[breakpoint].find((item) => item.instanceId === instanceId)!
    const place =
      kind === 'move'
        ? `${name}, column ${x + 1}, row ${y + 1}.`
        : `${name}, ${w} columns wide and ${h} rows high.`
    editor.showHeld(next, place)
  }
}
