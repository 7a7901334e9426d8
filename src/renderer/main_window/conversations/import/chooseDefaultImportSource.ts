import type { ConversationImportSource } from '../../../../shared/records/conversationImports.ts'

/** The sources that hold collections; a shared link has a field of its own. */
export const browsableSources = (sources: ConversationImportSource[]) =>
  sources.filter(({ sourceId }) => sourceId !== 'claude-shared-link')

/** The source that the page opens with. */
export function chooseDefaultImportSource(sources: ConversationImportSource[]) {
  const browsable = browsableSources(sources)
  const available = browsable.filter(({ status }) => status === 'available')
  const preferred = available.find(({ sourceId }) => sourceId === 'claude-desktop')
  return (preferred ?? available[0] ?? browsable[0])?.sourceId ?? null
}
