/*
 * Turns the figures and codes of an import into the words and the fraction that the screens show.
 * The functions are pure and share nothing but constant tables, so they can be called in any order
 * and during a render.
 */
import type { ProcessorCapability } from '../../../shared/records/library.ts'
import type {
  ImportException,
  LibraryImportProgress,
} from '../../../shared/records/libraryImports.ts'

type Phase = LibraryImportProgress['phase']

/**
 * Typed as a full `Record`, so a phase added to the shared type fails to compile until it has a
 * title.
 */
export const libraryImportPhaseTitle: Record<Phase, string> = {
  scanning: 'Scanning folder',
  preparing: 'Preparing import',
  copying: 'Copying files',
  cataloging: 'Adding memory',
  extracting: 'Extracting content',
  analyzing: 'Analyzing content',
  paused: 'Import paused',
  completed: 'Import complete',
  cancelled: 'Import cancelled',
  failed: 'Import failed',
  undoing: 'Undoing import',
  undone: 'Import undone',
}

/**
 * Partial, unlike the table of phases: a kind without an entry gets the fallback below.
 */
const exceptionLabels: Partial<Record<ImportException['kind'], string>> = {
  'suspected-secret': 'Excluded for safety',
  collision: 'Included with a renamed copy',
  'unsupported-special-file': 'Skipped',
  'cloud-placeholder': 'Skipped',
  'unreadable-source': 'Skipped',
}

export function libraryImportExceptionLabel(kind: ImportException['kind']) {
  return exceptionLabels[kind] ?? 'Needs review'
}

export function formatImportBytes(bytes: number) {
  // Units step by 1024, and the limit itself belongs to the next unit: 1023 stays "1023 B", 1536
  // becomes "1.5 KB".
  if (bytes < 1024) return `${bytes} B`
  if (bytes < 1024 ** 2) return `${(bytes / 1024).toFixed(1)} KB`
  if (bytes < 1024 ** 3) return `${(bytes / 1024 ** 2).toFixed(1)} MB`
  return `${(bytes / 1024 ** 3).toFixed(1)} GB`
}

export function formatImportDuration(seconds: number) {
  // The floor of 1 keeps 0.2 from reading "0 sec".
  if (seconds < 60) return `${Math.max(1, Math.round(seconds))} sec`
  // Rounded up, so 61 seconds read as 2 minutes and the wait isn't told too short.
  if (seconds < 3600) return `${Math.ceil(seconds / 60)} min`
  return `${(seconds / 3600).toFixed(1)} hr`
}

/** What the user calls the folder. */
export function importSourceLabel(path: string) {
  // Backslashes become slashes first, so one split serves both kinds of path. Closing slashes go
  // before it, or the last part would be empty. A bare `/` does end up empty, and `||` rather than
  // `??` catches that.
  return path.replaceAll('\\', '/').replace(/\/+$/, '').split('/').at(-1) || 'folder'
}

/**
 * The order here is the order in the sentence, whatever order the caller's list has.
 */
const capabilityNames: [ProcessorCapability, string][] = [
  ['document.text', 'local text extraction'],
  ['document.vision', 'visual document analysis'],
  ['media.transcribe', 'media transcription'],
  ['semantic.analyze', 'semantic analysis'],
]

/** Goes on after "After copying, ". */
export function describeImportCapabilities(available: ProcessorCapability[]) {
  const names = capabilityNames.flatMap(([id, name]) => (available.includes(id) ? [name] : []))
  // Taken off the list, so `names` holds just what stands before "and". A single capability leaves
  // it empty and gets the singular.
  const last = names.pop()
  if (!last) return 'files will be cataloged without content analysis.'
  return names.length ? `${names.join(', ')}, and ${last} are available.` : `${last} is available.`
}

/** From 0 to 1; nothing while nobody knows how much there is. */
export function importFraction(progress: LibraryImportProgress) {
  const { phase, completedBytes, totalBytes, completedFiles, totalFiles } = progress
  if (phase === 'scanning') return undefined
  // Bytes decide where there are any; a batch of empty files has 0 and falls back to the file
  // count, 3 of 4 giving 0.75. The cap holds if more is done than was announced.
  if (totalBytes > 0) return Math.min(1, completedBytes / totalBytes)
  return totalFiles > 0 ? Math.min(1, completedFiles / totalFiles) : undefined
}
