import { useState } from 'react'
import { keepPlaces, type RowGroup } from './keepPlaces.ts'

/**
 * The rows of a list to draw: while it is held, each stays where it was. Whoever draws them marks what
 * is settled meanwhile.
 * @param isHeld As `useListHold` tells.
 * @param others Where rows that have left the list are found as they are now.
 */
export function useSteadyRows<Item>(
  groups: readonly RowGroup<Item>[],
  idOf: (item: Item) => string,
  isHeld: boolean,
  others: readonly Item[] = [],
) {
  const [held, setHeld] = useState<readonly RowGroup<Item>[] | null>(null)
  if (isHeld !== (held !== null)) setHeld(isHeld ? groups : null)
  return held && isHeld ? keepPlaces(held, groups, others, idOf) : groups
}
