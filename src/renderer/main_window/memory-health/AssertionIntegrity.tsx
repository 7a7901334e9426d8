/*
 * Shows a disclosure with the assertion findings read over the bridge, headed by their counts for
 * two severities. The rows stop at 20 while the counts cover the whole list, so 30 findings can be
 * counted above 20 rows.
 */
import { BridgeClient } from '../shell/client/BridgeClient.ts'
import { Disclosure } from '../shell/elements/Disclosure.tsx'
import { useRefreshed } from '../shell/state/useRefreshed.ts'
import styles from './AssertionIntegrity.module.css'

/** What the assistant wrote into memory as a fact without saying where it comes from. */
export function AssertionIntegrity() {
  const { value: findings } = useRefreshed('assertions', BridgeClient.assertionFindings)
  // Covers both the time before a value is there and an empty list.
  if (!findings?.length) return null
  // Counts one severity over the whole list: stop, check, stop give "2 STOP · 1 CHECK".
  const count = (counted: string) => findings.filter(({ severity }) => severity === counted).length
  return (
    <Disclosure
      title="Assertion integrity"
      note={`${count('stop')} STOP · ${count('check')} CHECK`}
      className={styles.assertions}
    >
      <ul>
        {findings.slice(0, 20).map((finding) => (
          <li key={finding.findingId}>
            <p>{finding.excerpt}</p>
            <small>
              {[
                finding.severity,
                finding.ruleId,
                finding.disposition,
                finding.toolName,
                finding.pointer,
              ].join(' · ')}
            </small>
          </li>
        ))}
      </ul>
    </Disclosure>
  )
}
