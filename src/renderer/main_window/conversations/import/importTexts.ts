/*
 * Turns the states, omissions, source ids, collection names, times and errors of an import into
 * the words that the user reads. The functions and tables keep no state, so components can call
 * them while rendering.
 */
import type { ImportOmission, ImportState } from '../../../../shared/records/conversationImports.ts'
import { describeBridgeError } from '../../shell/client/bridgeErrors.ts'
import type { TimeFormat } from '../../shell/state/useTimeFormat.ts'

export const importStateTexts: Record<ImportState, string> = {
  'not-imported': 'Not imported',
  present: 'Already in this workspace',
  current: 'Imported and current',
  'source-newer': 'Source has newer messages',
  'source-incompatible': 'Source changed incompatibly',
  partial: 'Partial reconstruction',
}

/**
 * Typed as a `Record`, so an omission added to the shared type won't compile until it has a
 * sentence here.
 */
export const ImportOmissionTexts: Record<ImportOmission, string> = {
  attachments: 'Images and attachments are not copied.',
  'linked-history':
    'This session refers to earlier history stored separately. Only the messages in this session file are included.',
  'malformed-records':
    'Some incomplete or unreadable records were skipped. If the source is still running, refresh after it finishes.',
  'source-limit': 'This session reached the import reading limit; later messages are not included.',
  'unsupported-content': 'Images, attachments, and other non-text content are not copied.',
}

/** Who speaks in the conversations of a source. */
export function importAssistantLabel(sourceId: string) {
  // The prefix covers `claude-desktop`, `claude-code` and `claude-shared-link` alike, so the table
  // below needs no entry for them.
  if (sourceId.startsWith('claude-')) return 'Claude'
  const names: Record<string, string> = {
    'chatgpt-export': 'ChatGPT',
    codex: 'Codex',
    'tav-export': 'Tavrin',
  }
  // A source that isn't in the table still gets a usable label.
  return names[sourceId] ?? 'Assistant'
}

/** What the sources call the collection of all that belongs to no project. */
const unassigned = 'Unassigned'

/**
 * Compares the raw name exactly, so it must be given what the source sent and not a name already
 * translated for display.
 */
export const collectionDisplayName = (name: string) =>
  name === unassigned ? 'Chats without a project' : name

export const collectionProviderLabel = (name: string, providerLabel: string) =>
  name === unassigned ? 'No project' : providerLabel

/** A day; of another year, with the year. */
export function importDateText(time: string, format: TimeFormat) {
  // Both years are read through the same formatter, so they are compared on the same terms. A time
  // from last year gets the longer `date` form, one from this year only `day`.
  const yearOf = (text: string) => format(text, 'isoDate').slice(0, 4)
  return format(time, yearOf(time) === yearOf(new Date().toISOString()) ? 'day' : 'date')
}

export const describeImportError = (error: unknown) =>
  describeBridgeError(error, 'Conversation import failed.')
