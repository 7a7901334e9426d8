/*
 * Reads the words of a source when it is first opened and keeps them, while a failed read is tried
 * again at the next opening.
 */
import { useState } from 'react'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { Disclosure } from '../../shell/elements/Disclosure.tsx'
import styles from './BriefingReader.module.css'

interface Props {
  date: string
  evidenceId: string
  /**
   * Counted from 1 and shown with at least two digits: 3 becomes 03, 12 stays.
   */
  number: number
  label: string
}

/** One source of a brief, whose words are read when it is opened. */
export function BriefingSource({ date, evidenceId, number, label }: Props) {
  const [excerpt, setExcerpt] = useState<string | null>(null)
  const [hasFailed, setFailed] = useState(false)
  const read = async (isOpen: boolean) => {
    // Compared with null, so that an excerpt without text still counts as read and is not fetched
    // again.
    if (!isOpen || excerpt !== null) return
    // Forgets the earlier failure, so that a new attempt shows as loading.
    setFailed(false)
    try {
      setExcerpt((await BridgeClient.dailyBriefingEvidence(date, evidenceId)).excerpt)
    } catch {
      setFailed(true)
    }
  }
  return (
    <Disclosure
      className={styles.source}
      title={
        <>
          <span className={styles.number}>{String(number).padStart(2, '0')}</span> {label}
        </>
      }
      onOpenChange={read}
    >
      {excerpt === null ? (
        <p role="status">{hasFailed ? 'Source unavailable.' : 'Loading source…'}</p>
      ) : (
        <blockquote dir="auto">{excerpt}</blockquote>
      )}
    </Disclosure>
  )
}
