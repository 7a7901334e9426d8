/*
 * Describes an active projects panel whose content is a fixed message, with a footer link to the
 * collection of projects.
 */
import { FolderKanban } from 'lucide-react'
import { memoryCollectionPath } from '../../shell/state/AppRoutes.ts'
import { EmptyPanel } from '../panel/EmptyPanel.tsx'
import type { PanelDefinition } from '../panel/PanelDefinition.ts'

export const activeProjectsPanel: PanelDefinition = {
  name: 'Active projects',
  description: 'Current projects and next steps.',
  icon: FolderKanban,
  footerLink: { label: 'View all', path: memoryCollectionPath('project') },
  render: () => <EmptyPanel icon={FolderKanban}>This comes with a later version.</EmptyPanel>,
}
