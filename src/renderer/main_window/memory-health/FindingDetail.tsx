/*
 * Draws the panel for one health finding: what it means, what can be done, the evidence, the
 * memory concerned and its exceptions. Repairs, their undo and the user's resolutions go to the
 * shared `runner`, keyed by the finding's fingerprint, while the review by the AI, changed
 * exceptions and closing go back to the caller through callbacks. A resolved finding loses its
 * remedy, repair and review, but can still be undone while the runner holds a receipt for it.
 */
import { Undo2, Wrench, X } from 'lucide-react'
import { Fragment, type RefObject, useLayoutEffect, useRef } from 'react'
import { findingMeaning } from '../../../shared/health/findingMeaning.ts'
import type { HealthFinding } from '../../../shared/records/memoryHealth.ts'
import { BridgeClient } from '../shell/client/BridgeClient.ts'
import { Button } from '../shell/elements/Button.tsx'
import { Disclosure } from '../shell/elements/Disclosure.tsx'
import { IconButton } from '../shell/elements/IconButton.tsx'
import { Notice } from '../shell/elements/Notice.tsx'
import { onEscape } from '../shell/elements/onEscape.ts'
import { useFocusReturn } from '../shell/elements/useFocusReturn.ts'
import { MemoryDocumentViewer } from '../shell/memory/MemoryDocumentViewer.tsx'
import { useAppStore } from '../shell/state/AppStore.ts'
import { useRefreshed } from '../shell/state/useRefreshed.ts'
import styles from './FindingDetail.module.css'
import { FindingException } from './FindingException.tsx'
import { HealthResolutionPanel } from './HealthResolutionPanel.tsx'
import { findingDeltaLabel } from './healthLanes.ts'
import { findingRemedy } from './plainFindings.ts'
import { SubjectComparison } from './SubjectComparison.tsx'
import type { HealthRepairRunner } from './useHealthRepairRunner.ts'

interface Props {
  finding: HealthFinding
  runner: HealthRepairRunner
  /** Whether the AI looks at this finding now. */
  isReviewing: boolean
  /**
   * False locks the review button but doesn't hide it; whether it shows depends on `adjudicatable`
   * and the state.
   */
  canReview: boolean
  /** What the AI has said about it. */
  opinion: string | undefined
  onReview: () => void
  onExceptionsChanged: () => Promise<void>
  /**
   * Reached from the close button and from Escape alike.
   */
  onClose: () => void
}

/** One finding with its evidence, and all that can be done about it. */
export function FindingDetail({
  finding,
  runner,
  isReviewing,
  canReview,
  opinion,
  onReview,
  onExceptionsChanged,
  onClose,
}: Props) {
  // Fingerprint and subjects together key the comparison and the resolution panel. When a subject
  // changes, say to a new revision, both are mounted afresh, so state they hold from the old
  // subjects isn't carried over to the new ones.
  const { fingerprint, fixId, state, subjects } = finding
  const problem = runner.problemOf(fingerprint)
  // True while the runner works on whichever finding. The repair, undo and resolution of this one
  // wait for it, but the repair button shows the busy sign just when `pending` is this
  // fingerprint.
  const isBusy = runner.pending !== null
  const remedy = findingRemedy(finding)
  const panel = useRef<HTMLDivElement>(null)
  useFocusReturn(panel)
  // Works because the panel has a `tabIndex` of -1, which lets a script focus a `div` without
  // making it a stop for the Tab key.
  useFocus(panel)
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: Escape closes the details from anywhere in them.
    <div ref={panel} tabIndex={-1} className={styles.panel} onKeyDown={onEscape(onClose)}>
      <header className={styles.head}>
        <div>
          <p className="eyebrow">
            {finding.evidenceClass} · {finding.impact}
          </p>
          <h2>{finding.title}</h2>
        </div>
        <IconButton label="Close finding" icon={<X size={18} />} onClick={onClose} />
      </header>
      <div className={styles.meaning}>
        <p>{findingMeaning(finding.ruleId)}.</p>
        <p>{finding.explanation}</p>
        {state !== 'resolved' && remedy && <p>{remedy}</p>}
      </div>
      {opinion && (
        <p className={styles.opinion}>
          <strong>What the AI says:</strong> {opinion}
        </p>
      )}
      {problem && <Notice tone="danger">{problem}</Notice>}
      <div className={styles.actions}>
        {fixId && state !== 'resolved' && (
          <Button
            icon={<Wrench size={16} aria-hidden />}
            busy={runner.pending === fingerprint}
            disabled={isBusy}
            onClick={() => runner.repair(fingerprint)}
          >
            Repair now
          </Button>
        )}
        {finding.adjudicatable && state !== 'resolved' && (
          <Button busy={isReviewing} disabled={!canReview} onClick={onReview}>
            {isReviewing ? 'Reviewing…' : 'Review now'}
          </Button>
        )}
        {runner.receipts[fingerprint] && (
          <Button
            icon={<Undo2 size={16} aria-hidden />}
            disabled={isBusy}
            onClick={() => runner.undo(fingerprint)}
          >
            Undo repair
          </Button>
        )}
      </div>
      <Fragment key={JSON.stringify([fingerprint, subjects])}>
        <SubjectComparison finding={finding} />
        <HealthResolutionPanel
          finding={finding}
          isPending={isBusy}
          onResolve={(choice) => runner.repair(fingerprint, choice)}
        />
      </Fragment>
      <Evidence finding={finding} />
      <FindingMemory finding={finding} />
      <FindingException finding={finding} onChanged={onExceptionsChanged} />
    </div>
  )
}

/** Whoever chose the finding reads on in it. */
function useFocus(panel: RefObject<HTMLElement | null>) {
  // A layout effect moves the focus before the browser paints. The ref object stays the same, so
  // this runs on mount and not when another finding arrives in the same panel.
  useLayoutEffect(() => {
    const element = panel.current!
    // The browser would otherwise scroll the panel into view by itself. That is left to the next
    // step, where a top of -300 is scrolled to and a top of 120 stays.
    element.focus({ preventScroll: true })
    // Where the details take the list's place, their beginning may be far above.
    if (element.getBoundingClientRect().top < 0) element.scrollIntoView()
  }, [panel])
}

/**
 * Lists what the rule saw, open from the start. An entry is named by its path, or by its pointer
 * where it has none. An excerpt of 64 hexadecimal digits is left out, with the name still shown.
 */
function Evidence({ finding }: { finding: HealthFinding }) {
  const { ruleId, ruleVersion, delta, subjects, evidence } = finding
  // Cut to ten characters for reading, so `0123456789abcdef` shows as `0123456789`. A subject
  // without a revision reads "system". The order is that of the subjects.
  const revisions = subjects.map(({ revision }) => revision?.slice(0, 10) ?? 'system')
  return (
    <Disclosure open title="Exact evidence" className={styles.evidence}>
      <ul>
        {evidence.map(({ path, pointer, excerpt, evidenceHash }) => (
          <li key={evidenceHash}>
            <EvidencePlace name={path ?? pointer} finding={finding} />
            {!isDigest(excerpt) && <span>{excerpt}</span>}
          </li>
        ))}
      </ul>
      <dl>
        <dt>Rule</dt>
        <dd>
          {ruleId} v{ruleVersion}
        </dd>
        <dt>Delta</dt>
        <dd>{findingDeltaLabel(delta)}</dd>
        <dt>Revision evidence</dt>
        <dd>{revisions.join(', ')}</dd>
      </dl>
    </Disclosure>
  )
}

/** Leads to the memory, unless it can't be told from another one. */
function EvidencePlace({ name, finding }: { name: string | null; finding: HealthFinding }) {
  // Matched by path, so a name that is no subject's path finds nothing and stays plain text.
  const id = finding.subjects.find(({ path }) => path === name)?.documentId
  // The store selects by id alone. If `a.md` and `b.md` both carry the id 7, a press on either
  // could lead to the other, so the name isn't made a button.
  if (!id || finding.subjects.filter(({ documentId }) => documentId === id).length > 1)
    return <strong>{name}</strong>
  return (
    <button type="button" onClick={() => useAppStore.getState().select(id)}>
      {name}
    </button>
  )
}

/** A number that stands for a whole text tells nobody anything. */
const isDigest = (text: string) => /^[\da-f]{64}$/.test(text)

/**
 * Adds the text of the memory when there is one to read; a finding whose subjects have no id draws
 * nothing here.
 */
function FindingMemory({ finding }: { finding: HealthFinding }) {
  // Takes the first subject with an id, so a finding on several memories shows the text of one.
  // The revision below comes from the same subject, so that id and revision fit together.
  const subject = finding.subjects.find(({ documentId }) => documentId)
  const id = subject?.documentId
  // The key is null without an id, and `id!` holds only as long as the reader isn't called for a
  // null key. The id is part of the key, so findings on different memories don't share a value.
  const { value: document, failure } = useRefreshed(
    id ? `memory of a finding ${id}` : null,
    () => BridgeClient.readMemory(id!),
    { revision: subject?.revision },
  )
  // Two files with one id can't be read by it; the evidence names them.
  if (!document || failure) return null
  // The viewer is given as a function and not as a ready element, so it is made when the
  // disclosure calls for it.
  return (
    <Disclosure title="Memory" note={document.path}>
      {() => <MemoryDocumentViewer markdown={document.markdown} />}
    </Disclosure>
  )
}
