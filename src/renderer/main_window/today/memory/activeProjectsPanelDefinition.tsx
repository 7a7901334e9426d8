/*
 * Describes the active projects panel to the dashboard and passes the page's document opener on to
 * its component. The footer link carries readAllDocuments as its preparation, so that reading can
 * start before the press.
 */
import { FolderKanban } from 'lucide-react'
import { memoryCollectionPath } from '../../shell/state/AppRoutes.ts'
import { readAllDocuments } from '../../shell/state/useAllDocuments.ts'
import type { PanelDefinition } from '../panel/PanelDefinition.ts'
import { ActiveProjectsPanel } from './ActiveProjectsPanel.tsx'

export const activeProjectsPanelDefinition: PanelDefinition = {
  name: 'Active projects',
  description: 'Current projects and next steps.',
  icon: FolderKanban,
  footerLink: {
    label: 'View all',
    path: memoryCollectionPath('project'),
    prepare: readAllDocuments,
  },
  render: ({ onSelectDocument }) => <ActiveProjectsPanel onSelectDocument={onSelectDocument} />,
}
