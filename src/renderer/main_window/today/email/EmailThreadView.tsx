/*
 * Shows one thread: its messages, the actions on it, and the reply section below them. It makes a
 * single ReplyEditor, opens it on mount, closes it on unmount and lends it to the parent through
 * editorRef in between. The thread's detail, failures and the name of the running action come from
 * that editor's store, which the parts below read as well. The thread actions run through
 * editor.act, which saves the reply first and lets one action run at a time.
 */
import { ExternalLink, MessageSquarePlus, RotateCcw, X } from 'lucide-react'
import { type RefObject, useEffectEvent, useLayoutEffect, useState } from 'react'
import { useNavigate } from 'react-router'
import type { EmailThreadDetail } from '../../../../shared/records/emailTriage.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { Button } from '../../shell/elements/Button.tsx'
import { ScrollArea } from '../../shell/elements/ScrollArea.tsx'
import { AppRoutes } from '../../shell/state/AppRoutes.ts'
import { useAppStore } from '../../shell/state/AppStore.ts'
import { composerErrand } from '../../shell/state/ConversationErrand.ts'
import { accountProviderColor } from '../calendar/calendarTexts.ts'
import colors from '../calendar/eventColors.module.css'
import { EmailMessages } from './EmailMessages.tsx'
import styles from './EmailThreadView.module.css'
import { subjectText } from './emailTexts.ts'
import { ReplyDraftSection } from './ReplyDraftSection.tsx'
import { ReplyEditor } from './ReplyEditor.ts'
import { WhyThisMatters } from './WhyThisMatters.tsx'

interface Props {
  threadId: string
  isDismissed: boolean
  /** Whoever leads away from the mail saves its reply first. */
  editorRef: RefObject<ReplyEditor | null>
  onChanged: () => void
  onDismissed: () => void
  onDraftCleared: () => void
}

/** One mail with the reply to it. Another mail needs another view. */
export function EmailThreadView({ threadId, isDismissed, editorRef, ...events }: Props) {
  // Effect events call the latest props without being dependencies of the effect below. As
  // dependencies, the parent's inline callbacks would close and open the editor again whenever it
  // renders.
  const onChanged = useEffectEvent(events.onChanged)
  const onCleared = useEffectEvent(events.onDraftCleared)
  // The editor keeps the thread id of the first render, which is why the review sheet keys this
  // view by thread. Failures that come after the view has gone are sent to the app store, as
  // nothing here could show them.
  const [editor] = useState(
    () => new ReplyEditor({ threadId, onLost: useAppStore.getState().setError }),
  )
  // Opening loads the thread if it isn't there yet. The cleanup empties the ref first, so that the
  // parent no longer finds an editor that is closed, and closing still saves what was typed last.
  useLayoutEffect(() => {
    editorRef.current = editor
    editor.open({ onChanged, onCleared })
    return () => {
      editorRef.current = null
      editor.close()
    }
  }, [editor, editorRef])
  const { detail, failure } = editor.use()

  // Without a detail, a failure means that the thread couldn't be loaded, and it can be tried
  // again here. Once there is a detail, failures appear in the reply section instead.
  if (!detail) {
    return (
      <div className={styles.waiting}>
        {failure ? <p role="alert">{failure}</p> : <p role="status">Loading thread…</p>}
        {failure && <Button onClick={() => editor.load()}>Try again</Button>}
      </div>
    )
  }
  const { account, record } = detail
  const { thread, classification } = record
  return (
    <>
      <ScrollArea className={styles.thread}>
        <div className={styles.measure}>
          <header>
            <span className={colors[accountProviderColor(account.provider)]}>
              {account.address}
            </span>
            <h2 dir="auto">{subjectText(thread)}</h2>
          </header>
          {classification?.reason && <WhyThisMatters reason={classification.reason} />}
          <ThreadActions
            editor={editor}
            thread={thread}
            isDismissed={isDismissed}
            onChanged={events.onChanged}
            onDismissed={events.onDismissed}
          />
          <section aria-label="Thread sources">
            <EmailMessages messages={thread.messages} />
            {!thread.complete && <SavedExcerpts editor={editor} />}
          </section>
        </div>
      </ScrollArea>
      <ReplyDraftSection editor={editor} detail={detail} />
    </>
  )
}

interface ActionProps extends Pick<Props, 'isDismissed' | 'onChanged' | 'onDismissed'> {
  editor: ReplyEditor
  thread: EmailThreadDetail['record']['thread']
}

function ThreadActions({ editor, thread, isDismissed, onChanged, onDismissed }: ActionProps) {
  const navigate = useNavigate()
  // One running action disables all the buttons. The editor would ignore a second one anyway,
  // since it returns at once while something is running.
  const isBusy = editor.use(({ running }) => running !== null)
  const { threadId, openUrl } = thread
  // The bridge can answer that nothing was opened without failing. Throwing turns this answer into
  // a failure that editor.act records.
  const openMail = async () => {
    const { opened } = await BridgeClient.openEmail(threadId)
    if (!opened) throw new Error('The email could not be opened.')
  }
  // The thread's id travels in the router's state, not in the address. Since editor.act saves
  // first, a reply that can't be saved keeps the user here.
  const ask = async () =>
    navigate(AppRoutes.conversations, { state: { ...composerErrand(), emailThreadId: threadId } })
  // Both tests use the value from the time of the click, even if the view changes during the wait.
  // The selection moves on before the list is asked for again, and neither happens if the bridge
  // call fails. A restored mail stays open.
  const changeDismissal = async () => {
    await BridgeClient.dismissEmail(threadId, !isDismissed)
    if (!isDismissed) onDismissed()
    onChanged()
  }
  return (
    <fieldset className={styles.actions} aria-label="Email actions">
      {openUrl && (
        <Button
          small
          icon={<ExternalLink size={15} aria-hidden />}
          disabled={isBusy}
          onClick={() => editor.act('open', openMail)}
        >
          Open email
        </Button>
      )}
      <Button
        small
        icon={<MessageSquarePlus size={15} aria-hidden />}
        disabled={isBusy}
        onClick={() => editor.act('ask', ask)}
      >
        Ask Tavrin
      </Button>
      <Button
        small
        icon={isDismissed ? <RotateCcw size={15} aria-hidden /> : <X size={15} aria-hidden />}
        disabled={isBusy}
        onClick={() => editor.act('dismiss', changeDismissal)}
      >
        {isDismissed ? 'Restore' : 'Dismiss'}
      </Button>
    </fieldset>
  )
}

function SavedExcerpts({ editor }: { editor: ReplyEditor }) {
  // The button looks busy for its own action, "read", and is merely disabled during any other.
  // This line is shown as long as the thread is marked incomplete.
  const running = editor.use((state) => state.running)
  return (
    <p className={styles.excerpts}>
      Showing saved excerpts.
      <Button
        small
        busy={running === 'read'}
        disabled={running !== null}
        onClick={() => editor.loadFullThread()}
      >
        Load full thread
      </Button>
    </p>
  )
}
