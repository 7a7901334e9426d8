import type { ReasoningOption } from '../../shared/records/runtimeStatus.ts'

/** From the lightest to the heaviest, as the provider names them. */
const effortLevels = ['low', 'medium', 'high', 'xhigh', 'max'] as const
type EffortLevel = (typeof effortLevels)[number]

const options: Record<EffortLevel, [displayName: string, description: string]> = {
  low: ['Light', 'Fast responses for straightforward work.'],
  medium: ['Balanced', 'More analysis while keeping routine work responsive.'],
  high: ['Deep', 'Thorough reasoning for complex executive work.'],
  xhigh: ['Extended', 'Extended reasoning for especially difficult work.'],
  max: ['Maximum', "The provider's maximum available reasoning effort."],
}

/** The value as an effort level of the provider; nothing when it is none. */
export function effortLevel(value: unknown) {
  return effortLevels.find((level) => level === value)
}

/** What the user chooses for an effort level. */
export function reasoningOption(level: EffortLevel): ReasoningOption {
  const [displayName, description] = options[level]
  return { id: level, displayName, description, rank: effortLevels.indexOf(level) }
}
