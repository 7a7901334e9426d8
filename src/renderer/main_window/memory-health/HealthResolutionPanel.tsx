/*
 * Asks the user to pick one memory where a finding needs a human decision, shows the picked
 * memory, and hands the choice to onResolve. The rule and state of the finding give the action,
 * the action gives the texts and the candidates, and the picked path starts the preview. The
 * button opens only once the preview has loaded and a revision is known for every subject, so
 * nobody decides on a memory that could not be shown.
 */
import { useState } from 'react'
import type { MemoryDocument } from '../../../shared/memory/memoryDocument.ts'
import type { HealthFinding, HealthResolutionChoice } from '../../../shared/records/memoryHealth.ts'
import { BridgeClient } from '../shell/client/BridgeClient.ts'
import { Button } from '../shell/elements/Button.tsx'
import { Disclosure } from '../shell/elements/Disclosure.tsx'
import { LoadingPanel } from '../shell/elements/LoadingPanel.tsx'
import { Notice } from '../shell/elements/Notice.tsx'
import { MemoryDocumentViewer } from '../shell/memory/MemoryDocumentViewer.tsx'
import { useRefreshed } from '../shell/state/useRefreshed.ts'
import styles from './HealthResolutionPanel.module.css'
import { userFields } from './userFields.ts'

type Action = HealthResolutionChoice['action']

/**
 * The Record type makes the compiler demand texts for each action, so a new action cannot be added
 * without them.
 */
const texts: Record<Action, { heading: string; explanation: string; button: string }> = {
  'resolve-identity': {
    heading: 'Choose the file that keeps the original ID',
    explanation:
      'Both files are kept. Other copies receive unique IDs; existing ID references continue to refer to your selection.',
    button: 'Resolve identity',
  },
  'choose-link-target': {
    heading: 'Choose the intended memory',
    explanation: "Only this finding's link is changed to the selected file.",
    button: 'Use this target',
  },
  'combine-copies': {
    heading: 'Choose the copy to retain',
    explanation:
      "The selected copy's title and fields are retained. Identical bodies are combined, references are redirected, and all original metadata is saved. Different bodies cannot be combined.",
    button: 'Combine copies',
  },
}

interface Props {
  finding: HealthFinding
  isPending: boolean
  onResolve: (choice: HealthResolutionChoice) => void
}

/** Lets the user choose where no rule can: each finding, and each state of its memories, anew. */
export function HealthResolutionPanel({ finding, isPending, onResolve }: Props) {
  const action = actionFor(finding)
  // Nothing is preselected: the user has to choose a file before the button can be used.
  const [path, setPath] = useState<string | null>(null)
  const preview = usePreview(finding.fingerprint, path)
  // This return has to stay below the hooks, since React needs the same hooks in the same order on
  // each render, also for findings that offer no choice.
  if (!action) return null
  const { heading, explanation, button } = texts[action]
  // The first memory is the one that holds the link.
  const candidates = finding.subjects.slice(action === 'choose-link-target' ? 1 : 0)
  // All subjects are sent with their revisions, not just the candidates, so the memory that holds
  // the link is included too. Those without a revision drop out here.
  const subjects = finding.subjects.flatMap(({ path, revision }) =>
    revision ? [{ path, revision }] : [],
  )
  // Any dropped subject makes the lengths differ: with two subjects and one revision, 1 is not 2
  // and the button stays disabled. Without this test an incomplete list would be sent.
  const isComplete = subjects.length === finding.subjects.length
  const { fingerprint } = finding
  return (
    <section aria-label="Resolve this issue" className={styles.panel}>
      <h3>{heading}</h3>
      <p>{explanation}</p>
      <fieldset disabled={isPending}>
        <legend className="visuallyHidden">Memory to retain</legend>
        {candidates.map((candidate) => (
          <label key={candidate.path}>
            <input
              type="radio"
              name={fingerprint}
              checked={candidate.path === path}
              onChange={() => setPath(candidate.path)}
            />
            {candidate.path}
          </label>
        ))}
      </fieldset>
      {path && !preview && <LoadingPanel>Loading selected memory…</LoadingPanel>}
      {preview === 'failed' && (
        <Notice tone="danger">Could not load this memory. Reopen the finding to try again.</Notice>
      )}
      {preview && preview !== 'failed' && <Preview document={preview} />}
      <Button
        busy={isPending}
        disabled={isPending || !isComplete || !preview || preview === 'failed'}
        onClick={() => path && onResolve({ fingerprint, action, targetPath: path, subjects })}
      >
        {isPending ? 'Resolving…' : button}
      </Button>
      <p className={styles.note}>
        Changes are checked against the reviewed versions and can be undone.
      </p>
    </section>
  )
}

/**
 * Only open findings of three rules lead to a choice. Exact duplicates do so only without a fixId;
 * for any other finding the panel renders nothing.
 */
function actionFor({ ruleId, state, fixId }: HealthFinding): Action | undefined {
  if (state !== 'open') return undefined
  if (ruleId === 'memory.id.duplicate') return 'resolve-identity'
  if (ruleId === 'memory.link.ambiguous') return 'choose-link-target'
  return ruleId === 'memory.content.exact-duplicate' && !fixId ? 'combine-copies' : undefined
}

/** The chosen memory as it is now. */
function usePreview(fingerprint: string, path: string | null) {
  // Without a path the key is null, and path! relies on no load being made then. The key joins
  // fingerprint and path as JSON, so that two different pairs cannot run together into the same
  // text, as "a b" with "c" and "a" with "b c" would if joined by spaces.
  const { value, failure } = useRefreshed(
    path && `chosen memory ${JSON.stringify([fingerprint, path])}`,
    () => BridgeClient.memoryHealthSubject(fingerprint, path!),
  )
  // A loaded document wins over a failure. Otherwise 'failed' tells the caller to show the notice,
  // and undefined that the load is still under way.
  return value ?? (failure ? 'failed' : undefined)
}

function Preview({ document }: { document: MemoryDocument }) {
  // The fields are pairs of name and value; when there are none, the list is left out and only the
  // text is shown.
  const fields = userFields(document)
  return (
    <Disclosure open title="Selected memory and fields">
      {fields.length > 0 && (
        <dl>
          {fields.map(([name, value]) => (
            <div key={name}>
              <dt>{name}</dt>
              <dd>{value}</dd>
            </div>
          ))}
        </dl>
      )}
      <MemoryDocumentViewer markdown={document.markdown} />
    </Disclosure>
  )
}
