/*
 * Queries the memory health check for the open and failed findings about one document, when its
 * id, path or revision changes and again whenever a check completes. Each result is stored with
 * its revision, so findings for an older text don't appear beside a newer one.
 */
import { useEffect, useState } from 'react'
import type { MemoryDocument } from '../../../../shared/memory/memoryDocument.ts'
import type { HealthFinding } from '../../../../shared/records/memoryHealth.ts'
import { BridgeClient } from '../client/BridgeClient.ts'

const nothingFound: HealthFinding[] = []

/** What the last check of the memory found wrong with a document. */
export function useDocumentFindings({ id, path, revision }: MemoryDocument) {
  const [found, setFound] = useState({ revision, findings: nothingFound })
  useEffect(() => {
    let isShown = true
    const read = async () => {
      const { items } = await BridgeClient.queryMemoryHealth({
        states: ['open', 'failed'],
        text: id,
        limit: 100,
      })
      // A match of the query's text isn't enough: one of the finding's subjects must name this id
      // or path.
      const findings = items.filter(({ subjects }) =>
        subjects.some((subject) => subject.documentId === id || subject.path === path),
      )
      if (isShown) setFound({ revision, findings })
    }
    // Without findings the document can be read all the same.
    const readQuietly = () => void read().catch(() => {})
    readQuietly()
    const end = BridgeClient.onHealthProgress(({ phase }) => {
      if (phase === 'completed') readQuietly()
    })
    return () => {
      isShown = false
      end()
    }
  }, [id, path, revision])
  // While revision 2 is still being read, the state holds that of revision 1, and the answer is
  // empty.
  return found.revision === revision ? found.findings : nothingFound
}
