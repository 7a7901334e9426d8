/*
 * Maps a memory kind to its lucide icon and draws it at size 18 unless the caller asks for
 * another.
 */
import {
  BookOpenText,
  CalendarDays,
  Compass,
  FileText,
  type LucideIcon,
  Target,
  UserRound,
} from 'lucide-react'
import type { MemoryKind } from '../../../../shared/memory/memoryDocument.ts'

/**
 * The Record type demands an entry for every MemoryKind, so a new kind fails type checking until
 * it has an icon.
 */
const icons: Record<MemoryKind, LucideIcon> = {
  instruction: Compass,
  person: UserRound,
  project: Target,
  meeting: CalendarDays,
  journal: BookOpenText,
  note: FileText,
}

interface Props {
  kind: MemoryKind
  size?: number
}

export function KindIcon({ kind, size = 18 }: Props) {
  const Icon = icons[kind]
  return <Icon size={size} strokeWidth={1.75} />
}
