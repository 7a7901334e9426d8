/*
 * Offers ready-made combinations of style choices, the labels for setting each choice singly, and
 * a lookup that tells which combination the current preferences amount to. The field names come
 * from the shared CommunicationStyle type, less the free text in `custom`, so presets and controls
 * speak of the same fields. The lookup goes through the controls to learn which fields to compare.
 */
import type { CommunicationStyle } from '../../../../shared/records/communication.ts'

type StyleField = Exclude<keyof CommunicationStyle, 'custom'>
type StyleValues = Pick<CommunicationStyle, StyleField>

/** Personalities to choose from. None of them touches what the user wrote in their own words. */
export const CommunicationPresets: { name: string; description: string; values: StyleValues }[] = [
  {
    name: 'Thinking partner',
    description: 'Warm, direct, and ready to think things through.',
    values: { style: 'direct', length: 'balanced', tone: 'warm', challenge: 'balanced' },
  },
  {
    name: 'Thoughtful adviser',
    description: 'Explore the reasoning and alternatives in depth.',
    values: {
      style: 'considered',
      length: 'detailed',
      tone: 'professional',
      challenge: 'balanced',
    },
  },
  {
    name: 'Straight talk',
    description: 'Brief, frank advice that questions assumptions.',
    values: { style: 'direct', length: 'brief', tone: 'professional', challenge: 'candid' },
  },
  {
    name: 'Clear guide',
    description: 'Simple explanations with a gentle approach.',
    values: { style: 'plain', length: 'balanced', tone: 'warm', challenge: 'gentle' },
  },
]

/**
 * Mapped over the fields and then indexed by them, this becomes a union in which `field` and
 * `options` belong together.
 */
type StyleControl = {
  [F in StyleField]: { field: F; label: string; options: Record<CommunicationStyle[F], string> }
}[StyleField]

/**
 * The array type doesn't demand a control for every field. One left out here would also drop out
 * of the comparison in presetName.
 */
export const CommunicationControls: StyleControl[] = [
  {
    field: 'style',
    label: 'Communication style',
    options: { direct: 'Direct', considered: 'Considered', plain: 'Plain language' },
  },
  {
    field: 'length',
    label: 'Response length',
    options: { brief: 'Brief', balanced: 'Balanced', detailed: 'Detailed' },
  },
  {
    field: 'tone',
    label: 'Tone',
    options: { professional: 'Professional', warm: 'Warm', casual: 'Casual' },
  },
  {
    field: 'challenge',
    label: 'Challenge my thinking',
    options: { gentle: 'Gentle', balanced: 'Balanced', candid: 'Candid' },
  },
]

export function presetName(preferences: CommunicationStyle) {
  // Direct, balanced, warm and balanced give “Thinking partner”; with the length changed to brief
  // no preset agrees, and the name is “Custom”.
  const preset = CommunicationPresets.find(({ values }) =>
    CommunicationControls.every(({ field }) => values[field] === preferences[field]),
  )
  return preset?.name ?? 'Custom'
}
