import type { MemorySummary } from '../../../../shared/memory/memoryDocument.ts'

/** Most documents begin with their title, which already stands above the preview. */
export function previewWithoutTitle({ title, preview }: Pick<MemorySummary, 'title' | 'preview'>) {
  if (preview === title) return ''
  return preview.startsWith(`${title} `) ? preview.slice(title.length + 1) : preview
}
