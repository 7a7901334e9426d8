/*
 * A press on a handle is followed here until it is dropped or cancelled. Each movement is turned
 * from pixels into columns and rows, applied to the dashboard as it was at the start of the hold,
 * and shown by the editor as a draft. The state held keeps the unrounded place beside it, so the
 * panel can glide while the layout moves in whole steps.
 */
import { type PointerEvent, use, useEffect, useRef, useState } from 'react'
import {
  type DashboardBreakpoint,
  DashboardColumns,
  type DashboardLayoutItem,
} from '../../../../shared/records/dashboard.ts'
import { PageAreaContext } from '../../shell/elements/PageAreaContext.ts'
import type { DashboardEditor, PanelHold } from './DashboardEditor.ts'
import { between, dragDashboardPanel, sizeDashboardPanel } from './dashboardSteps.ts'
import { gap, rowHeight } from './gridLayout.ts'

/** Which edges of a panel a handle moves. */
export type ResizeEdge = 'height' | 'width' | 'both'

/** So many pixels are still a press. */
const slack = 3
/** Within so many pixels of the page's edge, the page moves on by itself. */
const edge = 48
/**
 * Pixels per animation frame.
 */
const pace = 10

/** What a handle does to its panel. */
export interface Grip {
  kind: PanelHold['kind']
  item: DashboardLayoutItem
  /** Of the panel. */
  name: string
  edges?: ResizeEdge
}

/** Lets the pointer move and size panels: the panel follows it, and the others make room. */
export function usePointerHold(
  editor: DashboardEditor,
  breakpoint: DashboardBreakpoint,
  gridWidth: number,
) {
  const area = use(PageAreaContext)
  const columns = DashboardColumns[breakpoint]
  // There is one gap fewer than columns, so one is added before dividing: 1188 pixels and 12
  // columns give 1200 / 12 = 100.
  const columnWidth = (gridWidth + gap) / columns
  /** The panel as the pointer holds it, between columns and rows. */
  const [held, setHeld] = useState<DashboardLayoutItem | null>(null)
  // Set while a press is followed, which also keeps a second press from starting.
  const end = useRef<(() => void) | null>(null)

  // Unmounting cancels a drag under way and removes its listeners.
  useEffect(() => () => end.current?.(), [])

  const takeUp = (press: PointerEvent<HTMLElement>, { kind, item, name, edges }: Grip) => {
    if (press.button !== 0 || end.current) return
    const handle = press.currentTarget
    const { instanceId } = item
    // Scrolling during the drag counts as movement: with a still pointer, 44 pixels scrolled are
    // one row down.
    const scrolled = area?.scrollTop ?? 0
    let pointer = { x: press.clientX, y: press.clientY }
    let frame = 0

    const follow = () => {
      const { hold } = editor.use.getState()
      const across = (pointer.x - press.clientX) / columnWidth
      const down = (pointer.y - press.clientY + (area?.scrollTop ?? 0) - scrolled) / rowHeight
      // No hold exists until the pointer has gone 3 pixels, so a mere click changes nothing. Then
      // the hold is set and the same movement is applied at once.
      if (!hold) {
        const way = Math.hypot(pointer.x - press.clientX, pointer.y - press.clientY)
        if (way < slack) return
        editor.hold({ kind, instanceId, by: 'pointer' })
        return follow()
      }
      // A panel being sized keeps its x, so its width can only reach the columns to its right.
      const wanted =
        kind === 'move'
          ? { ...item, x: between(0, item.x + across, columns - item.w), y: item.y + down }
          : {
              ...item,
              w: edges === 'height' ? item.w : between(1, item.w + across, columns - item.x),
              h: edges === 'width' ? item.h : Math.max(1, item.h + down),
            }
      const change = kind === 'move' ? dragDashboardPanel : sizeDashboardPanel
      setHeld({ ...wanted, y: Math.max(0, wanted.y) })
      // Starting from hold.start each time, rather than from the last draft, lets panels return to
      // their places when the pointer goes back.
      editor.showHeld(change(hold.start, breakpoint, wanted))
    }
    const scrollAtEdge = () => {
      frame = requestAnimationFrame(scrollAtEdge)
      if (!area || !editor.use.getState().hold) return
      const { top, bottom } = area.getBoundingClientRect()
      const before = area.scrollTop
      if (pointer.y < top + edge) area.scrollTop -= pace
      if (pointer.y > bottom - edge) area.scrollTop += pace
      // The pointer may be still while the page moves, so no event would update the panel. At the
      // end of the page nothing has moved and nothing is done.
      if (area.scrollTop !== before) follow()
    }
    const letGo = (finish: () => void) => {
      cancelAnimationFrame(frame)
      // Removes all the listeners at once, so the lost capture that follows a release doesn't
      // finish a second time.
      listening.abort()
      end.current = null
      setHeld(null)
      // A press that never became a drag, or whose hold has already ended, has nothing to finish.
      if (editor.use.getState().hold?.by === 'pointer') finish()
    }

    const listening = new AbortController()
    const options = { signal: listening.signal }
    const drop = () =>
      letGo(() => editor.release(`${name} ${kind === 'move' ? 'moved' : 'resized'}.`))
    end.current = () => letGo(() => editor.cancelHold(`${name} ${kind} cancelled.`))
    // With the capture, moves reach the handle even when the pointer has left it.
    handle.setPointerCapture(press.pointerId)
    handle.addEventListener(
      'pointermove',
      (event) => {
        const { clientX, clientY } = event as globalThis.PointerEvent
        pointer = { x: clientX, y: clientY }
        follow()
      },
      options,
    )
    handle.addEventListener('pointerup', drop, options)
    handle.addEventListener('lostpointercapture', drop, options)
    // Before the page's own meaning of the key.
    window.addEventListener('keydown', cancelByKey, { ...options, capture: true })
    frame = requestAnimationFrame(scrollAtEdge)
  }
  // Stopped in the capture phase, Escape ends the drag without also reaching handlers further in.
  const cancelByKey = (event: KeyboardEvent) => {
    if (event.key !== 'Escape') return
    event.preventDefault()
    event.stopPropagation()
    end.current?.()
  }

  return { held, takeUp }
}
