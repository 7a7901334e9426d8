import { createContext, use, useLayoutEffect } from 'react'

interface PanelFrame {
  reportPanelEmpty(isEmpty: boolean): void
  /** The place for the panel's own controls; null while it isn't there. */
  headerSlot: HTMLElement | null
}

/** The frame around a panel's content; null outside the dashboard. */
export const PanelFrameContext = createContext<PanelFrame | null>(null)

/** Tells the frame that there is nothing to show, so that the panel may be low. */
export function useReportPanelEmpty(isEmpty: boolean) {
  const report = use(PanelFrameContext)?.reportPanelEmpty
  useLayoutEffect(() => {
    report?.(isEmpty)
    return () => report?.(false)
  }, [report, isEmpty])
}
