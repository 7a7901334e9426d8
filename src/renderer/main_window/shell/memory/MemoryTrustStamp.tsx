/*
 * Sums up a document's health from two sources: the states it declares itself and the findings of
 * the last check. With neither, a single line is shown, with the trust badge if there is one.
 * Otherwise a disclosure lists both, and an unverified document also gets a button to accept it.
 * The component keeps no state: whether it is open and whether an acceptance is running come from
 * the caller. Evidence recorded with the trust is shown in either case.
 */
import { BadgeCheck, Check } from 'lucide-react'
import type { MemoryDocument } from '../../../../shared/memory/memoryDocument.ts'
import { readMemoryTrust } from '../../../../shared/memory/memoryTrust.ts'
import type { HealthFinding } from '../../../../shared/records/memoryHealth.ts'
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
  /** What the last check found wrong with it. */
  findings: HealthFinding[]
  /** Shows what each declared state means. */
  isOpen: boolean
  /**
   * While true, the button is disabled and says that the decision is being recorded, so a second
   * press can't start another.
   */
  isAccepting: boolean
  /**
   * Reached only through the button, which appears when the declared states include “unverified”.
   */
  onAccept: () => void
}

/** How far a document can be relied on, and what it declares to be wrong with itself. */
export function MemoryTrustStamp({ document, findings, isOpen, isAccepting, onAccept }: Props) {
  const states = documentHealthStates(document)
  const trust = readMemoryTrust(document)
  // Null without trust or while its status still asks for a decision, so neither badge nor basis
  // appears then. The evidence below reads trust itself and is shown even so.
  const stamp = trust && trust.status !== 'needs-review' ? trust : null
  const format = useTimeFormat()
  const basis = stamp && trustBasisSentence(stamp, format)
  // A note without links is only young, not wrong.
  const isMild =
    states.every((state) => state === 'orphaned') &&
    findings.every(({ evidenceClass }) => evidenceClass !== 'certain')
  // Must be asked before isMild, which is true for empty lists as well. An orphaned document with
  // one finding that is not certain is mild; one certain finding, or any other declared state,
  // makes it serious.
  const isClear = !states.length && !findings.length
  // The basis exists whenever the stamp does, which is why it can be asserted here. In the clear
  // case it is also given as hidden text, since a title alone doesn't reach everyone.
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
      data-flags={isClear ? 'none' : isMild ? 'mild' : 'serious'}
    >
      {isClear ? (
        <p className={styles.head}>
          Memory health {badge ?? <strong>No active flags</strong>}
          {basis && <span className="visuallyHidden">{basis}</span>}
        </p>
      ) : (
        <Disclosure
          open={isOpen}
          title={
            <span className={styles.head}>
              Memory health{' '}
              <strong>
                {states.length} declared · {findings.length} lint
              </strong>
              {badge}
            </span>
          }
        >
          {states.length > 0 && <DeclaredStates states={states} />}
          {findings.length > 0 && <Findings findings={findings} />}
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

/**
 * The sign is “!” for a certain finding and “?” for any other. Screen readers skip it, as the last
 * line of the entry names the class in words. The fingerprint is the key, so it has to differ
 * between the findings of a document.
 */
function Findings({ findings }: { findings: HealthFinding[] }) {
  return (
    <>
      <h3 className={styles.heading}>Deterministic lint · latest complete report</h3>
      <ul>
        {findings.map(({ fingerprint, evidenceClass, title, explanation, delta, ruleId }) => (
          <li key={fingerprint}>
            <span className={styles.glyph} aria-hidden>
              {evidenceClass === 'certain' ? '!' : '?'}
            </span>
            <div>
              <strong>{title}</strong>
              <p>{explanation}</p>
              <p>{[evidenceClass, delta, ruleId].join(' · ')}</p>
            </div>
          </li>
        ))}
      </ul>
    </>
  )
}

/**
 * Label, description and resolution are looked up by state, so a new state needs an entry in
 * MemoryHealthStates as well as a glyph.
 */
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
