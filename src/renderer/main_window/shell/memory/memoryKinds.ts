/*
 * Supplies the window's words for the kinds of memory, and the kinds and colors to choose from.
 * The singular label, the role and the description stand in the table here, while the plural label
 * is read from the shared traits, so renaming a kind takes a change in both places.
 */
import { memoryKindTraits } from '../../../../shared/memory/classifyMemoryDocument.ts'
import {
  collectionColorSchema,
  type MemoryKind,
  memoryKindSchema,
} from '../../../../shared/memory/memoryDocument.ts'

/** In the order in which the window shows them. */
export const StandardMemoryKinds = memoryKindSchema.options
/**
 * Taken from the schema like the kinds, so a color added there turns up here by itself and in the
 * same order.
 */
export const CollectionColors = collectionColorSchema.options

/**
 * The type demands an entry for every `MemoryKind`, so the lookups below need no fallback.
 */
const kinds: Record<MemoryKind, { label: string; role: string; description: string }> = {
  instruction: {
    label: 'Instruction',
    role: 'The operating center',
    description: 'How the Tavrin works, writes, routes, and exercises authority.',
  },
  person: {
    label: 'Person',
    role: 'People and relationships',
    description: 'Relationships, preferences, commitments, obligations, and follow-ups.',
  },
  project: {
    label: 'Project',
    role: 'The live-work portfolio',
    description: 'Outcomes, status, decisions, active risks, owners, and next steps.',
  },
  meeting: {
    label: 'Meeting',
    role: 'The connective record',
    description: 'What happened, what changed, what was decided, and what follows.',
  },
  journal: {
    label: 'Journal entry',
    role: 'The chronological spine',
    description: 'An append-only trail routed by the configured executive timezone.',
  },
  note: {
    label: 'Note',
    role: 'Durable supporting material',
    description: 'Material worth retaining that does not belong to a person, project, or meeting.',
  },
}

export function memoryKindLabel(kind: MemoryKind) {
  return kinds[kind].label
}

/** Also the name of the collection that a new workspace has for this kind. */
export function memoryKindPluralLabel(kind: MemoryKind) {
  return memoryKindTraits[kind].label
}

export function memoryKindRoleText(kind: MemoryKind) {
  return kinds[kind].role
}

export function memoryKindDescription(kind: MemoryKind) {
  return kinds[kind].description
}
