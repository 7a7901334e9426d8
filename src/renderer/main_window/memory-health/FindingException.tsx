/*
 * Lets the user dismiss a finding by storing an exception with a reason, or restore it by deleting
 * the exceptions that hide it. The finding's state picks the branch: a suppressed one gets the
 * restore button, any other gets the form. Both go through one useAction, so its running flag
 * blocks a second click and its failure appears in either branch. Once the bridge call succeeds,
 * onChanged lets the owner reload; a failed call skips it.
 */
import { useState } from 'react'
import type { HealthFinding } from '../../../shared/records/memoryHealth.ts'
import { BridgeClient } from '../shell/client/BridgeClient.ts'
import { Button } from '../shell/elements/Button.tsx'
import { Disclosure } from '../shell/elements/Disclosure.tsx'
import { Notice } from '../shell/elements/Notice.tsx'
import { TextArea } from '../shell/elements/TextArea.tsx'
import { useAction } from '../shell/state/useAction.ts'
import styles from './FindingDetail.module.css'

interface Props {
  finding: HealthFinding
  onChanged: () => Promise<void>
}

/** Dismisses a finding for good, or brings it back. */
export function FindingException({ finding, onChanged }: Props) {
  const { run, running, failure } = useAction()
  const problem = failure && <Notice tone="danger">{failure}</Notice>
  if (finding.state === 'suppressed') {
    const restore = () => run('restore', () => removeExceptions(finding).then(onChanged))
    return (
      <div className={styles.exception}>
        {finding.resolution && <p>{finding.resolution}</p>}
        {problem}
        <Button busy={running !== null} disabled={running !== null} onClick={restore}>
          Show this finding again
        </Button>
      </div>
    )
  }
  return (
    <Disclosure title="Dismiss this finding">
      {problem}
      <NewException
        isRunning={running !== null}
        onCreate={(reason) => run('create', () => createException(finding, reason).then(onChanged))}
      />
    </Disclosure>
  )
}

interface NewProps {
  isRunning: boolean
  onCreate: (reason: string) => void
}

function NewException({ isRunning, onCreate }: NewProps) {
  // The draft reason lives here, apart from the action. Its length is checked after trimming, so
  // "ab " counts as 2 and keeps the button disabled, while the text is sent as typed.
  const [reason, setReason] = useState('')
  return (
    <div className={styles.exception}>
      <TextArea
        label="Exception reason"
        rows={2}
        maxLength={1000}
        value={reason}
        onChange={({ target }) => setReason(target.value)}
      />
      <Button
        busy={isRunning}
        disabled={isRunning || reason.trim().length < 3}
        onClick={() => onCreate(reason)}
      >
        Create exact exception
      </Button>
    </div>
  )
}

const createException = ({ ruleId, fingerprint, subjects }: HealthFinding, reason: string) =>
  BridgeClient.createMemoryHealthException({
    ruleId,
    findingFingerprint: fingerprint,
    subjectPath: subjects[0]!.path,
    reason,
  })

async function removeExceptions({ ruleId, fingerprint, subjects }: HealthFinding) {
  // Both sides of the path comparison are lowercased, so "Notes/A.md" matches "notes/a.md".
  const paths = subjects.map(({ path }) => path.toLowerCase())
  for (const exception of await BridgeClient.memoryHealthExceptions()) {
    const { findingFingerprint, subjectPath, exceptionId } = exception
    // An exception with a fingerprint must match exactly. One without covers a rule and a path, so
    // it is matched by these against every subject, not just the first. Several exceptions may
    // match, hence no early exit.
    const isMeant = findingFingerprint
      ? findingFingerprint === fingerprint
      : exception.ruleId === ruleId && paths.includes(subjectPath.toLowerCase())
    if (isMeant) await BridgeClient.removeMemoryHealthException(exceptionId)
  }
}
