/*
 * Shows an import state as a coloured pill, with its words taken from `importStateTexts`.
 */
import type { ImportState } from '../../../../shared/records/conversationImports.ts'
import { StatusPill } from '../../shell/elements/StatusPill.tsx'
import styles from './ImportStateBadge.module.css'
import { importStateTexts } from './importTexts.ts'

/**
 * Looked up by `ImportState`, so a new state needs a tone here as well as a text. `as const` keeps
 * the tones as literals for the pill's `tone` prop.
 */
const tones = {
  'not-imported': 'neutral',
  present: 'good',
  current: 'good',
  'source-newer': 'accent',
  'source-incompatible': 'warning',
  partial: 'warning',
} as const

/** How the workspace stands to a conversation of a source. */
export function ImportStateBadge({ state }: { state: ImportState }) {
  return (
    <StatusPill tone={tones[state]} className={state === 'not-imported' ? styles.none : undefined}>
      {importStateTexts[state]}
    </StatusPill>
  )
}
