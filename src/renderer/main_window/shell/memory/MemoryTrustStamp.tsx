import { BadgeCheck, Check } from 'lucide-react'
import type { MemoryDocument } from '../../../../shared/memory/memoryDocument.ts'
import { readMemoryTrust } from '../../../../shared/memory/memoryTrust.ts'
import { Button } from '../elements/Button.tsx'
import { documentHealthStates, HealthStateGlyphs, MemoryHealthStates } from './documentHealth.ts'
import styles from './MemoryTrustStamp.module.css'
import { trustBasisSentence, trustStatusLabel } from './trustLabels.ts'

interface Props {
  document: MemoryDocument
  isAccepting: boolean
  onAccept: () => void
}

/** How far a document can be relied on, and what it declares to be wrong with itself. */
export function MemoryTrustStamp({ document, isAccepting, onAccept }: Props) {
  const states = documentHealthStates(document)
  const trust = readMemoryTrust(document)
  const stamp = trust && trust.status !== 'needs-review' ? trust : null
  const summary =
    states.length > 0
      ? `${states.length} declared`
      : stamp
        ? trustStatusLabel(stamp)
        : 'No active flags'
  // A note without links is only young, not wrong.
  const isMild = states.every((state) => state === 'orphaned')
  return (
    <section
      aria-label="Memory health"
      className={styles.stamp}
      data-flags={states.length === 0 ? 'none' : isMild ? 'mild' : 'serious'}
    >
      <header>
        <span>Memory health</span>
        {!stamp || states.length > 0 ? <strong>{summary}</strong> : null}
        {stamp && (
          <strong className={styles.badge} title={trustBasisSentence(stamp)}>
            <BadgeCheck size={16} strokeWidth={1.75} />
            {trustStatusLabel(stamp)}
          </strong>
        )}
      </header>
      {states.length > 0 ? (
        <>
          <h3 className="visuallyHidden">Declared state</h3>
          <ul>
            {states.map((state) => {
              const { label, description, resolution } = MemoryHealthStates[state]
              return (
                <li key={state}>
                  <span className={styles.glyph} aria-hidden>
                    {HealthStateGlyphs[state]}
                  </span>
                  <div>
                    <strong>{label}</strong>
                    <p>{description}</p>
                    <p>{resolution}</p>
                  </div>
                </li>
              )
            })}
          </ul>
        </>
      ) : (
        <p className="visuallyHidden">{stamp ? trustBasisSentence(stamp) : 'No active flags'}</p>
      )}
      {states.includes('unverified') && (
        <Button
          small
          icon={<Check size={16} />}
          busy={isAccepting}
          disabled={isAccepting}
          onClick={onAccept}
        >
          {isAccepting ? 'Recording decision…' : 'I reviewed this — accept memory'}
        </Button>
      )}
      {trust?.evidence && <p className={styles.evidence}>Evidence: {trust.evidence}</p>}
    </section>
  )
}
