/*
 * Shows a fixed title and text for a failed run that needs no action any more, chosen by its
 * recovery state.
 */
import { Notice } from '../../shell/elements/Notice.tsx'
import type { RunRecoveryState } from './recoveryState.ts'

/**
 * Leaves out 'current', the state that still calls for action, so a caller must filter it out
 * first. The table below must cover each remaining state, or it doesn't compile.
 */
type EndedState = Exclude<RunRecoveryState, 'current'>

const texts: Record<EndedState, [title: string, text: string]> = {
  recovered: [
    'Recovered by a later run',
    'Nothing remains to retry from this run. Its original result stays in History.',
  ],
  expired: [
    'Briefing date has passed',
    'This briefing was not completed for its date. It stays in History; open Today for the current briefing.',
  ],
  superseded: [
    'Replaced by a later issue',
    'This run is no longer the current recovery target. Use Needs recovery for the latest issue.',
  ],
  retired: [
    'No longer retried',
    'Nothing remains to retry from this run. Its original result stays in History.',
  ],
}

/** Says that nothing has to be done about a run that once failed. */
export function RecoveryStatusNotice({ state }: { state: EndedState }) {
  const [title, text] = texts[state]
  return (
    <section aria-label="Recovery status">
      <Notice title={title}>{text}</Notice>
    </section>
  )
}
