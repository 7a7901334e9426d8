const effortLevels = ['low', 'medium', 'high', 'xhigh', 'max'] as const
export type EffortLevel = (typeof effortLevels)[number]

/** The value as an effort level of the provider; nothing when it is none. */
export function effortLevel(value: unknown) {
  return effortLevels.find((level) => level === value)
}
