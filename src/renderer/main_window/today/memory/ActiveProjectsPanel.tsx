/*
 * Lists the active projects among the store's documents and hands the id of a pressed one to
 * onSelectDocument. The filtered list is kept until the documents change, and whether it is empty
 * is reported to the panel's frame. With nothing to list, a failed read draws nothing and a plain
 * empty list draws a message. Each row has a position, a title and a line from the project's
 * summary or, failing that, its preview.
 */
import { FolderKanban } from 'lucide-react'
import { useMemo } from 'react'
import { activeProjects } from '../../../../shared/memory/activeProjects.ts'
import type { MemorySummary } from '../../../../shared/memory/memoryDocument.ts'
import { VirtualList } from '../../shell/elements/VirtualList.tsx'
import { useAppStore } from '../../shell/state/AppStore.ts'
import { EmptyPanel } from '../panel/EmptyPanel.tsx'
import { useReportPanelEmpty } from '../panel/PanelFrameContext.ts'
import styles from './ActiveProjectsPanel.module.css'

interface Props {
  onSelectDocument: (documentId: string) => void
}

/** The projects under way, each with its next step. */
export function ActiveProjectsPanel({ onSelectDocument }: Props) {
  const documents = useAppStore((store) => store.documents)
  const hasFailed = useAppStore((store) => store.listFailure !== null)
  const projects = useMemo(() => activeProjects(documents), [documents])
  // Stands before the returns below, since React needs the same hooks in the same order at each
  // render.
  useReportPanelEmpty(projects.length === 0)
  // The shell says above why nothing could be read.
  if (projects.length === 0 && hasFailed) return null
  if (projects.length === 0) return <EmptyPanel icon={FolderKanban}>No active projects</EmptyPanel>
  return (
    <VirtualList
      items={projects}
      rowHeight={52}
      getKey={({ id }) => id}
      label="Active projects"
      className={styles.projects}
      renderRow={(project, index) => (
        <button type="button" onClick={() => onSelectDocument(project.id)}>
          <span className={styles.position}>{String(index + 1).padStart(2, '0')}</span>
          <strong dir="auto">{project.title}</strong>
          <ProjectLine project={project} />
        </button>
      )}
    />
  )
}

function ProjectLine({ project }: { project: MemorySummary }) {
  const { status, nextStep } = project.projectSummary ?? {}
  // Either a status or a next step is enough to leave the preview out.
  const preview = status || nextStep ? '' : withoutTitle(project)
  if (!status && !nextStep && !preview) return null
  return (
    <span className={styles.line} dir="auto">
      {status && <span>{status}</span>}
      {nextStep && (
        <span>
          <b>Next</b> {nextStep}
        </span>
      )}
      {preview}
    </span>
  )
}

/** Most documents begin with their title, which already stands above. */
function withoutTitle({ title, preview }: MemorySummary) {
  if (!preview.startsWith(title)) return preview
  // The title 'Atlas' and the preview 'Atlas: moves in May' give 'moves in May', as the pattern
  // drops the spaces, colons and dashes left at the start. A preview that is just the title gives
  // '', and ProjectLine then draws nothing.
  return preview.slice(title.length).replace(/^[\s:\u002d\u2013\u2014]+/, '')
}
