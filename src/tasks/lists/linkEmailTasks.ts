import type {
  EmailTaskLink,
  ObligationCandidate,
  ObligationDraft,
  StoredObligation,
} from '../../shared/records/tasks.ts'

/** The tasks and suggestions that cite each mail thread; threads without any are left out. */
export function linkEmailTasks(
  itemIds: string[],
  tasks: StoredObligation[],
  candidates: ObligationCandidate[],
) {
  const wanted = new Set(itemIds)
  const links = new Map<string, EmailTaskLink[]>()
  const add = (sources: ObligationDraft['sources'], link: EmailTaskLink) => {
    const cited = sources.flatMap(({ kind, providerItemId }) =>
      kind === 'email' && providerItemId && wanted.has(providerItemId) ? providerItemId : [],
    )
    for (const itemId of new Set(cited)) links.set(itemId, [...(links.get(itemId) ?? []), link])
  }
  for (const { state, obligationId, text, sources } of tasks)
    if (state !== 'dismissed') add(sources, { id: obligationId, text, state })
  for (const { candidateId, draft } of candidates)
    add(draft.sources, { id: candidateId, text: draft.text, state: 'suggested' })
  return Object.fromEntries(links)
}
