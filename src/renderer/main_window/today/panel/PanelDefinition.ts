import type { LucideIcon } from 'lucide-react'
import type { ReactNode } from 'react'
import type { DashboardPanel } from '../../../../shared/records/dashboard.ts'

/** What every panel gets from the page. */
interface PanelContext {
  /** Opens a document beside the page. */
  onSelectDocument(documentId: string): void
  /** Leads to a path of the window. */
  navigate(path: string): void
}

/** All that the dashboard knows of a type of panel. */
export interface PanelDefinition<Panel extends DashboardPanel = DashboardPanel> {
  name: string
  /** One sentence for the library. */
  description: string
  icon: LucideIcon
  /** Present when the panel shows the selected day. */
  contextDimensions?: readonly ['date']
  /** Leads from the panel's head to all that it shows a part of. */
  footerLink?: {
    label: string
    path: string
    /** Before the press. */
    prepare?: () => void
  }
  /** Tells the panel from others of its type, for those who hear its name. */
  distinction?(panel: Panel): string | undefined
  render(context: PanelContext, panel: Panel): ReactNode
}
