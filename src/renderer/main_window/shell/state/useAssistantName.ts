import { useAppStore } from './AppStore.ts'

/** What the user calls the assistant. */
export const useAssistantName = () =>
  useAppStore(({ manifest }) => manifest?.tavrinName ?? 'Tavrin')
