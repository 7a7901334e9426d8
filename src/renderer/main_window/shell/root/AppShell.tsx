/*
 * Joins the address, the store and the bridge into the frame that stays while pages change. The
 * path decides the title, the memory head and whether the rail is shown; the store supplies the
 * collections and the failures above the page. Events from the bridge and keys pressed anywhere
 * end in a navigation or in the search dialog. The hooks below the component each own one
 * subscription or request and undo it where needed, and failed bridge calls meet in
 * `reportFailure`.
 */
import { useEffect, useEffectEvent, useMemo, useRef, useState } from 'react'
import { useLocation, useNavigate } from 'react-router'
import type { ResponseOf } from '../../../../shared/contract/ChannelContract.ts'
import { isSetupJourneyOpen } from '../../../../shared/records/setupJourney.ts'
import { ConversationsPage } from '../../conversations/ConversationsPage.tsx'
import { conversationPath } from '../../conversations/conversationPath.ts'
import { BridgeClient } from '../client/BridgeClient.ts'
import { describeBridgeError } from '../client/bridgeErrors.ts'
import { loadLate } from '../elements/loadLate.tsx'
import { Notice } from '../elements/Notice.tsx'
import { PageTitle } from '../elements/PageFrame.tsx'
import { RenderBoundary } from '../elements/RenderBoundary.tsx'
import { MemoryDestinationTracker } from '../memory/MemoryDestinationTracker.tsx'
import { MemoryProblems } from '../memory/MemoryProblems.tsx'
import { MemorySectionNav } from '../memory/MemorySectionNav.tsx'
import { GlobalSearchDialog } from '../search/GlobalSearchDialog.tsx'
import { showSetupNavEntry } from '../setup/showSetupNavEntry.ts'
import { startsPreparation } from '../setup/startPreparationUrl.ts'
import { useSetupRoutes } from '../setup/useSetupRoutes.ts'
import { AppRoutes } from '../state/AppRoutes.ts'
import { useAppStore } from '../state/AppStore.ts'
import type { AppearanceControls } from '../state/appearance.ts'
import { composerErrand } from '../state/ConversationErrand.ts'
import { NavRailContext } from '../state/NavRailContext.ts'
import { leaveRunToOpen } from '../state/runToOpen.ts'
import { useAssistantName } from '../state/useAssistantName.ts'
import { useWorkAttentionCount } from '../state/useWorkAttentionCount.ts'
import styles from './AppShell.module.css'
import { LostWorkspace } from './LostWorkspace.tsx'
import { NavRail } from './NavRail.tsx'
import { PageArrival } from './PageArrival.tsx'
import { pageLinks } from './pages.tsx'
import { FailedPage, RouteStage } from './RouteStage.tsx'
import { resolveRoutePage } from './resolveRoutePage.ts'
import { SelectedMemory } from './SelectedMemory.tsx'
import { useRailExpansion } from './useRailExpansion.ts'

/**
 * The import stands inside a function, so the module is fetched only once that function is called.
 */
const SetupPreparationDialog = loadLate(
  async () =>
    (await import('../setup/preparation/SetupPreparationDialog.tsx')).SetupPreparationDialog,
)

/** The frame around every page: the rail, the page, the opened document, and search. */
export function AppShell(appearance: AppearanceControls) {
  const navigate = useNavigate()
  const { pathname, search } = useLocation()
  const manifest = useAppStore((store) => store.manifest)
  const assistantName = useAssistantName()
  const error = useAppStore((store) => store.error)
  const listFailure = useAppStore((store) => store.listFailure)
  // Read without a subscription, since actions are only called here and need not draw the shell
  // again.
  const { loadDocuments, select, setError } = useAppStore.getState()
  const [searching, setSearching] = useState(false)
  const application = useApplicationInformation()
  const rail = useRailExpansion()
  // State rather than a ref: when the rail hands over its element, the shell draws again and the
  // context passes the element on.
  const [contextTarget, setContextTarget] = useState<HTMLElement | null>(null)
  const stage = useRef<HTMLElement>(null)
  // The argument is false at first and turns true once the window has been idle, or after two
  // seconds at the latest.
  const attentionCount = useWorkAttentionCount(useIdle())

  const collections = manifest?.collections
  // Before the manifest is there, the map of labels is simply empty. The page is resolved again
  // only when the path or the collections change.
  const page = useMemo(() => {
    const labels = new Map(collections?.map(({ id, label }) => [id, label]))
    return resolveRoutePage(pathname, labels)
  }, [pathname, collections])

  const ask = () => navigate(AppRoutes.conversations, { state: composerErrand() })
  useShortcuts({ k: () => setSearching(true), j: ask })
  // What the bridge returns serves as the clean-up of the effect, so it has to be the function
  // that ends the subscription.
  useEffect(() => BridgeClient.onSetupOpen(() => navigate(AppRoutes.setup)), [navigate])
  useRunsToOpen(manifest?.workspaceId)
  const journey = useSetupRoutes()
  const isSettingUp = pathname === AppRoutes.setup
  // Without a journey this is falsy whatever the address says. With one, either an open journey or
  // the query of the address is enough.
  const isPreparing =
    journey && (isSetupJourneyOpen(journey) || startsPreparation(new URLSearchParams(search)))

  // A new object at each drawing would make every reader of the context draw again, even with the
  // rail unchanged.
  const railContext = useMemo(
    () => ({ open: rail.open, setOpen: rail.choose, target: contextTarget }),
    [rail.open, rail.choose, contextTarget],
  )
  // Until the application has answered, the user agent decides which key is named, so the rail
  // need not wait for its labels.
  const windowsKeys = application
    ? application.platform !== 'darwin'
    : !navigator.userAgent.includes('Mac')

  // The conversations page is mounted on every route and only told whether it is active, so its
  // state outlives a visit to another page. If it fails while another page is open, its fallback
  // draws nothing there. The search dialog is keyed by the workspace, so a change of workspace
  // starts it afresh.
  return (
    <NavRailContext value={railContext}>
      <div className={styles.shell}>
        {!isSettingUp && (
          <NavRail
            open={rail.open}
            isOver={rail.open && !rail.wide}
            onOpenChange={rail.choose}
            controlKey={windowsKeys ? 'Ctrl+' : '⌘'}
            askLabel={`Ask ${assistantName}`}
            onAsk={ask}
            onSearch={() => setSearching(true)}
            attentionCount={attentionCount}
            version={application}
            hasVersion={rail.wide}
            onOpenAbout={() => reportFailure(BridgeClient.showAbout())}
            contextRef={setContextTarget}
            setup={journey && !isPreparing && showSetupNavEntry(journey) ? journey : null}
          />
        )}
        <main className={styles.main}>
          {page.isMemory && (
            <div className={styles.memoryHead}>
              <PageTitle title="Memory" className={styles.memoryTitle} />
              <MemorySectionNav
                views={pageLinks('memory')}
                tools={pageLinks('memory-tools')}
                collections={collections ?? []}
              />
            </div>
          )}
          {listFailure && (
            <Notice
              tone="danger"
              title="Your memory could not be read"
              className={styles.error}
              onRetry={() => loadDocuments()}
            >
              {listFailure}
            </Notice>
          )}
          {error && (
            <Notice tone="danger" className={styles.error} onClose={() => setError(null)}>
              {error}
            </Notice>
          )}
          <LostWorkspace />
          <MemoryProblems hidden={!page.isMemory} />
          <div className={styles.content}>
            <section
              ref={stage}
              className={styles.stage}
              aria-label={`${page.title} content`}
              // biome-ignore lint/a11y/noNoninteractiveTabindex: a page without a control still scrolls by keyboard.
              tabIndex={0}
            >
              <MemoryDestinationTracker />
              <PageArrival stage={stage} />
              <RenderBoundary
                subject={`${manifest?.workspaceId} ${pathname}`}
                fallback={(retry) =>
                  pathname === AppRoutes.conversations && <FailedPage onRetry={retry} />
                }
              >
                <ConversationsPage active={pathname === AppRoutes.conversations} />
              </RenderBoundary>
              <RouteStage {...appearance} />
            </section>
            <SelectedMemory />
          </div>
        </main>
      </div>
      {isPreparing && !isSettingUp && <SetupPreparationDialog journey={journey} />}
      {searching && (
        <GlobalSearchDialog
          key={manifest?.workspaceId}
          onClose={() => setSearching(false)}
          onSelectMemory={select}
          onSelectConversation={({ conversationId, searchMatch }) => {
            // The selected memory is given up before the conversation opens. A result without a
            // match inside the conversation passes null as its target.
            select(null)
            const search = { conversationId, target: searchMatch?.target ?? null }
            navigate(conversationPath(conversationId), { state: { conversationSearch: search } })
          }}
          onAsk={ask}
        />
      )}
    </NavRailContext>
  )
}

/**
 * Stays null until the answer arrives, and also when the request fails, so callers must do without
 * it.
 */
function useApplicationInformation() {
  const [information, setInformation] = useState<ResponseOf<'app.info'> | null>(null)
  useEffect(() => {
    reportFailure(BridgeClient.appInfo().then(setInformation))
  }, [])
  return information
}

/** Shows the run that a notification or another part of the application is about. */
function useRunsToOpen(workspaceId: string | undefined) {
  const navigate = useNavigate()
  useEffect(() => {
    // Nothing is listened to before a workspace is known; when its id changes, the old
    // subscription is replaced.
    if (!workspaceId) return
    return BridgeClient.onRoutineOpen(({ occurrenceId }) => {
      // The run is left before the navigation, so it is already there when the work page is drawn.
      leaveRunToOpen(occurrenceId)
      // If the work page is already open, its history entry is replaced, so going back does not
      // lead through the same page again. The address is read when the event comes, not when the
      // effect ran.
      navigate(AppRoutes.work, { replace: window.location.pathname === AppRoutes.work })
    })
  }, [workspaceId, navigate])
}

/** Whether the page is on the screen, so that less urgent questions no longer delay it. */
function useIdle() {
  const [isIdle, setIdle] = useState(false)
  useEffect(() => {
    // The timeout makes the callback due after 2000 milliseconds even if the window is never idle.
    const request = requestIdleCallback(() => setIdle(true), { timeout: 2000 })
    return () => cancelIdleCallback(request)
  }, [])
  return isIdle
}

/** Keys that work from everywhere, together with Ctrl or Cmd. */
function useShortcuts(shortcuts: Record<string, () => void>) {
  // An effect event sees the shortcuts of the latest drawing, although the listener below is added
  // only once.
  const press = useEffectEvent((event: KeyboardEvent) => {
    if (!event.ctrlKey && !event.metaKey) return
    // With an alphabet that lacks the letter, its place on the keyboard stands for it.
    const letter = /^[a-z]$/i.test(event.key) ? event.key : event.code.replace('Key', '')
    // On a Cyrillic layout the K key may give `л` with the code `KeyK`, which becomes `k`. Lower
    // case also covers Shift and Caps Lock. A code such as `Digit1` matches no shortcut.
    const action = shortcuts[letter.toLowerCase()]
    if (!action) return
    // Comes after the look-up, so that combinations without an action here keep what the window
    // does with them.
    event.preventDefault()
    action()
  })
  useEffect(() => {
    window.addEventListener('keydown', press)
    return () => window.removeEventListener('keydown', press)
  }, [])
}

/**
 * Callers do not wait for the work. A rejection becomes the error in the store, which the shell
 * shows as a notice, instead of going unhandled.
 */
function reportFailure(work: Promise<unknown>) {
  work.catch((error) => useAppStore.getState().setError(describeBridgeError(error)))
}
