/*
 * Offers a side-by-side text comparison for findings about exactly two memories. The finding's
 * rule decides which of its subjects count; their paths go to an inner component that reads both
 * documents and turns each into plain text. With fewer or more than two paths nothing is shown.
 */
import type { MemoryDocument } from '../../../shared/memory/memoryDocument.ts'
import type { HealthFinding } from '../../../shared/records/memoryHealth.ts'
import { BridgeClient } from '../shell/client/BridgeClient.ts'
import { Disclosure } from '../shell/elements/Disclosure.tsx'
import { LoadingPanel } from '../shell/elements/LoadingPanel.tsx'
import { Notice } from '../shell/elements/Notice.tsx'
import { TextComparison } from '../shell/memory/TextComparison.tsx'
import { useRefreshed } from '../shell/state/useRefreshed.ts'
import { userFields } from './userFields.ts'

/** Where two memories may be one, or be meant by one link: how they differ. */
export function SubjectComparison({ finding }: { finding: HealthFinding }) {
  // The rest element catches a third path: three duplicates give others one entry, and the
  // comparison is left out instead of showing an arbitrary pair.
  const [first, second, ...others] = comparedPaths(finding)
  if (!first || !second || others.length) return null
  return (
    <Disclosure title="Compare the two">
      {() => <Comparison fingerprint={finding.fingerprint} paths={[first, second]} />}
    </Disclosure>
  )
}

/**
 * An ambiguous link with subjects A, B and C yields B and C, the two possible targets. Rules not
 * named here yield an empty list, and so no comparison.
 */
function comparedPaths({ ruleId, subjects }: HealthFinding) {
  const paths = subjects.map(({ path }) => path)
  // The first memory is the one that holds the link.
  if (ruleId === 'memory.link.ambiguous') return paths.slice(1)
  const areAlike = ['memory.id.duplicate', 'memory.content.likely-duplicate'].includes(ruleId)
  return areAlike ? paths : []
}

interface ComparisonProps {
  fingerprint: string
  paths: [string, string]
}

function Comparison({ fingerprint, paths: [first, second] }: ComparisonProps) {
  const read = async (path: string) =>
    textOf(await BridgeClient.memoryHealthSubject(fingerprint, path))
  // The key holds the fingerprint and both paths as JSON, so different pairs cannot run together
  // into the same key. Promise.all fails as a whole if either read fails; half a comparison never
  // appears.
  const { value: texts, failure } = useRefreshed(
    `compared memories ${JSON.stringify([fingerprint, first, second])}`,
    () => Promise.all([read(first), read(second)]),
  )
  // A failure counts only while there are no texts; texts already there stay in sight.
  if (!texts && failure)
    return <Notice tone="danger">They could not be read. Close the finding and try again.</Notice>
  if (!texts) return <LoadingPanel>Comparing…</LoadingPanel>
  const [before, after] = texts
  return (
    <TextComparison
      before={{ name: `Only in ${first}`, text: before }}
      after={{ name: `Only in ${second}`, text: after }}
    />
  )
}

/**
 * Puts the user's fields, one per line, above a blank line and the trimmed body. Ids and
 * timestamps are left out by userFields, since they would show as differences between otherwise
 * equal memories.
 */
function textOf(document: MemoryDocument) {
  const fields = userFields(document).map(([name, value]) => `${name}: ${value}`)
  return [...fields, '', document.markdown.trim()].join('\n')
}
