/*
 * Lets the user choose one of three maintenance modes and pause the automatic work, saving each
 * change at once as part of the workspace policy. Cards and checkbox both go through `change`,
 * which merges the altered field into the current settings. The policy state belongs to the
 * caller.
 */
import type { WorkspacePolicy } from '../../../../shared/records/actionPolicy.ts'
import { Checkbox } from '../elements/Checkbox.tsx'
import { Notice } from '../elements/Notice.tsx'
import { ChoiceCard } from './ChoiceCard.tsx'
import styles from './MemoryMaintenance.module.css'
import type { usePolicySettings } from './usePolicySettings.ts'

/**
 * Taken from the policy type, so a mode renamed there no longer compiles here. A mode added there
 * still needs its own entry in `modes`.
 */
type Mode = WorkspacePolicy['memoryMaintenance']['mode']

const modes: { mode: Mode; title: string; description: string }[] = [
  {
    mode: 'observe',
    title: 'Observe',
    description: 'Scan automatically. Repair and candidate review remain manual.',
  },
  {
    mode: 'maintain',
    title: 'Maintain',
    description: 'Apply proven deterministic fixes. Candidate findings remain manual.',
  },
  {
    mode: 'autonomous',
    title: 'Autonomous curation',
    description:
      'Resolve the backlog automatically with evidence-based AI judgment, reversible repairs, and review only when a real choice remains.',
  },
]

/** How far the care for memory may go by itself. */
export function MemoryMaintenance({
  settings,
}: {
  settings: ReturnType<typeof usePolicySettings>
}) {
  const { policy, isBusy, failure, savePolicyChange } = settings
  // While this is undefined, no card is marked as chosen and the pause box is unticked.
  const maintenance = policy?.memoryMaintenance
  // The cards get no disabled state, so the check on `isBusy` is what keeps a click on them from
  // starting another save. With mode `observe` and `paused` true, choosing Maintain saves
  // `maintain` and leaves `paused` true.
  const change = (changed: Partial<WorkspacePolicy['memoryMaintenance']>) => {
    if (maintenance && !isBusy)
      savePolicyChange({ memoryMaintenance: { ...maintenance, ...changed } })
  }
  return (
    <section className={styles.maintenance} aria-busy={isBusy}>
      <h3>Memory maintenance</h3>
      <div className={styles.modes}>
        {modes.map(({ mode, ...texts }) => (
          <ChoiceCard
            key={mode}
            {...texts}
            isChosen={maintenance?.mode === mode}
            onChoose={() => change({ mode })}
          />
        ))}
      </div>
      <Checkbox
        label="Pause automatic Memory Health scans, repairs, and adjudication."
        checked={maintenance?.paused ?? false}
        disabled={isBusy}
        onChange={({ target }) => change({ paused: target.checked })}
      />
      {failure && <Notice tone="danger">{failure}</Notice>}
    </section>
  )
}
