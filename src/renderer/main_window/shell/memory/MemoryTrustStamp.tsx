import { BadgeCheck, Check } from 'lucide-react'
import type { MemoryDocument } from '../../../../shared/memory/memoryDocument.ts'
import { readMemoryTrust } from '../../../../shared/memory/memoryTrust.ts'
import { Button } from '../elements/Button.tsx'
import { Disclosure } from '../elements/Disclosure.tsx'
import { useTimeFormat } from '../state/useTimeFormat.ts'
import {
  documentHealthStates,
  HealthStateGlyphs,
  type MemoryHealthState,
  MemoryHealthStates,
} from './documentHealth.ts'
import styles from './MemoryTrustStamp.module.css'
import { trustBasisSentence, trustStatusLabel } from './trustLabels.ts'

interface Props {
  document: MemoryDocument
  /** Shows what each declared state means. */
  isOpen: boolean
  isAccepting: boolean
  onAccept: () => void
}

/** How far a document can be relied on, and what it declares to be wrong with itself. */
export function MemoryTrustStamp({ document, isOpen, isAccepting, onAccept }: Props) {
  const states = documentHealthStates(document)
  const trust = readMemoryTrust(document)
  const stamp = trust && trust.status !== 'needs-review' ? trust : null
  const format = useTimeFormat()
  const basis = stamp && trustBasisSentence(stamp, format)
  // A note without links is only young, not wrong.
  const isMild = states.every((state) => state === 'orphaned')
  const badge = stamp && (
    <strong className={styles.badge} title={basis!}>
      <BadgeCheck size={16} strokeWidth={1.75} />
      {trustStatusLabel(stamp)}
    </strong>
  )
  return (
    <section
      aria-label="Memory health"
      className={styles.stamp}
      data-flags={states.length === 0 ? 'none' : isMild ? 'mild' : 'serious'}
    >
      {states.length === 0 ? (
        <p className={styles.head}>
          Memory health {badge ?? <strong>No active flags</strong>}
          {basis && <span className="visuallyHidden">{basis}</span>}
        </p>
      ) : (
        <Disclosure
          open={isOpen}
          title={
            <span className={styles.head}>
              Memory health <strong>{states.length} declared</strong>
              {badge}
            </span>
          }
        >
          <DeclaredStates states={states} />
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
        </Disclosure>
      )}
      {trust?.evidence && <p className={styles.evidence}>Evidence: {trust.evidence}</p>}
    </section>
  )
}

function DeclaredStates({ states }: { states: MemoryHealthState[] }) {
  return (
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
  )
}
