import {
  createContext,
  type ReactNode,
  use,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react'
import type { ExplorerViewState } from '../memory-map/MemoryExplorer.tsx'
import { AppRoutes } from '../state/AppRoutes.ts'

/** Where the user was in the memory of one workspace. */
interface MemoryPlace {
  /** The last page, as the window's path shows it. */
  destination: string
  explorer?: ExplorerViewState
  /** The texts of the filter fields. */
  filters: ReadonlyMap<string, string>
}

interface MemorySession {
  workspaceKey: string
  read(): MemoryPlace
  rememberDestination(path: string): void
  saveExplorer(view: ExplorerViewState): void
  saveFilter(name: string, text: string): void
}

interface Props {
  /** Names the open workspace. */
  workspaceKey: string
  children: ReactNode
}

const MemorySessionContext = createContext<MemorySession | null>(null)
const firstPlace: MemoryPlace = { destination: AppRoutes.memoryExplorer, filters: new Map() }

/** Remembers the way through each workspace's memory for as long as the window lives. */
export function MemorySessionProvider({ workspaceKey, children }: Props) {
  const places = useRef(new Map<string, MemoryPlace>())
  const session = useMemo<MemorySession>(() => {
    const read = () => places.current.get(workspaceKey) ?? firstPlace
    const change = (change: Partial<MemoryPlace>) => {
      places.current.set(workspaceKey, { ...read(), ...change })
    }
    return {
      workspaceKey,
      read,
      rememberDestination: (destination) => change({ destination }),
      saveExplorer: (explorer) => change({ explorer }),
      saveFilter: (name, text) => change({ filters: new Map(read().filters).set(name, text) }),
    }
  }, [workspaceKey])
  return <MemorySessionContext value={session}>{children}</MemorySessionContext>
}

export function useMemorySession() {
  const session = use(MemorySessionContext)
  if (!session) throw new Error('Memory requires MemorySessionProvider.')
  return session
}

/** The text of a filter field, which is still there when its page is shown again. */
export function useSavedMemoryFilter(name: string) {
  const session = useMemorySession()
  const [text, setText] = useState(() => session.read().filters.get(name) ?? '')
  useLayoutEffect(() => {
    session.saveFilter(name, text)
  }, [session, name, text])
  return [text, setText] as const
}
