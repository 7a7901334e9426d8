/*
 * Reads the model catalog of one provider for a component, and reads it again when the provider or
 * its connection revision changes. The answer is stored with the question it belongs to, and
 * loading is derived from comparing the two.
 */
import { useEffect, useState } from 'react'
import { defaultRunProfile } from '../../../../shared/records/runProfiles.ts'
import type { ModelCatalog } from '../../../../shared/records/runtimeStatus.ts'
import { BridgeClient } from '../client/BridgeClient.ts'
import { useConnectionRevision } from './connection/RuntimeConnectionContext.ts'

/** The models of a provider, read again when its connection changes; null where there are none. */
export function useModelCatalog(providerId: string) {
  const revision = useConnectionRevision(providerId)
  const question = `${providerId} ${revision}`
  const [answer, setAnswer] = useState<{ question: string; catalog: ModelCatalog | null }>()

  useEffect(() => {
    // Cleared when the question changes or the component goes, so that a slow answer cannot
    // overwrite a newer one.
    let isWanted = true
    readModelCatalog(providerId).then((catalog) => {
      if (isWanted) setAnswer({ question, catalog })
    })
    return () => {
      isWanted = false
    }
  }, [providerId, question])

  // Compared during rendering, so a stale catalog is hidden in the very render that brings a new
  // provider, before the effect has run.
  const isLoading = answer?.question !== question
  return { isLoading, catalog: isLoading ? null : answer.catalog }
}

/** Without a catalog the provider's own choice still holds. */
export async function readModelCatalog(providerId: string) {
  try {
    const catalog = await BridgeClient.runtimeModelCatalog(defaultRunProfile(providerId))
    // A catalog of another provider, or one that is not ready, counts as none.
    return catalog.providerId === providerId && catalog.status === 'ready' ? catalog : null
  } catch {
    return null
  }
}
