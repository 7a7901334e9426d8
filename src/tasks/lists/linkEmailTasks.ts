/*
 * Builds a lookup from mail item id to the tasks and suggestions that cite it, tasks first. Both
 * loops append through one helper to a shared map.
 */
import type {
  EmailTaskLink,
  ObligationCandidate,
  ObligationSource,
  StoredObligation,
} from '../../shared/records/tasks.ts'

/** The tasks and suggestions that cite each mail thread; threads without any are left out. */
export function linkEmailTasks(
  itemIds: string[],
  tasks: StoredObligation[],
  candidates: ObligationCandidate[],
) {
  // The type admits null so that a source without a mail id can be looked up; it is never found.
  const wanted = new Set<string | null>(itemIds)
  const isWanted = ({ kind, providerItemId }: ObligationSource) =>
    kind === 'email' && wanted.has(providerItemId)
  const links = new Map<string, EmailTaskLink[]>()
  const add = (sources: ObligationSource[], link: EmailTaskLink) => {
    // The set keeps a task that quotes one mail twice from being linked to it twice.
    for (const itemId of new Set(sources.filter(isWanted).map((source) => source.providerItemId!)))
      links.set(itemId, [...(links.get(itemId) ?? []), link])
  }
  for (const { state, obligationId, text, sources } of tasks)
    if (state !== 'dismissed' && sources.some(isWanted))
      add(sources, { id: obligationId, text, state })
  for (const { candidateId, draft } of candidates)
    if (draft.sources.some(isWanted))
      add(draft.sources, { id: candidateId, text: draft.text, state: 'suggested' })
  return Object.fromEntries(links)
}
