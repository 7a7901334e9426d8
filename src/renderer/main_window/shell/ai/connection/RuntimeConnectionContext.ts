import { createContext, use } from 'react'

interface RuntimeConnections {
  /** Answers whether a provider can be used; when it can't, a dialog opens that helps. */
  check: (providerId: string) => Promise<boolean>
  /** As `check`, and signs in at once where only that is missing. */
  connect: (providerId: string) => Promise<void>
  /** Another account or program may offer something else. */
  changed: (providerId: string) => void
  /** Raised by each change, by provider. */
  revisions: Readonly<Record<string, number>>
}

export const RuntimeConnectionContext = createContext<RuntimeConnections>({
  check: async () => true,
  connect: async () => {},
  changed: () => {},
  revisions: {},
})

/** What a screen has read of a provider holds for as long as this number. */
export const useConnectionRevision = (providerId: string) =>
  use(RuntimeConnectionContext).revisions[providerId] ?? 0
