/*
 * Draws a list row whose icon and colour both follow from the kind of memory; the type keeps
 * callers from passing either, and all other row props go through.
 */
import type { ComponentProps } from 'react'
import { memoryKindTraits } from '../../../../shared/memory/classifyMemoryDocument.ts'
import type { MemoryKind } from '../../../../shared/memory/memoryDocument.ts'
import { ListRow } from '../elements/ListRow.tsx'
import { KindIcon } from './KindIcon.tsx'

interface Props extends Omit<ComponentProps<typeof ListRow>, 'icon' | 'color'> {
  kind: MemoryKind
}

/** One memory in any list of the window. */
export function MemoryRow({ kind, ...row }: Props) {
  return <ListRow icon={<KindIcon kind={kind} />} color={memoryKindTraits[kind].color} {...row} />
}
