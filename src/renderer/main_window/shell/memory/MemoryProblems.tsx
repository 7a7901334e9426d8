/*
 * Turns the problems known for the open workspace into warnings that the user can close.
 * useProblems fetches the present state once and then follows the events, problemNotices words
 * what it finds, and MemoryProblems leaves out what was closed. Which notices are closed is kept
 * only in this component's state.
 */
import { useEffect, useState } from 'react'
import type { WorkspaceProblems } from '../../../../shared/records/workspaceEvents.ts'
import { BridgeClient } from '../client/BridgeClient.ts'
import { rendererDiagnostics } from '../client/rendererDiagnostics.ts'
import { Notice } from '../elements/Notice.tsx'
import { useAppStore } from '../state/AppStore.ts'
import { LostDrafts } from './LostDrafts.tsx'
import styles from './MemoryProblems.module.css'

/** Tells what of the memory folder is not shown as it is, and what the user can do about it. */
export function MemoryProblems({ hidden }: { hidden: boolean }) {
  const notices = problemNotices(useProblems())
  // Holds texts and not titles, so a notice whose wording changes, say from “and 1 more” to “and 2
  // more”, is no longer among the closed ones.
  const [closed, setClosed] = useState<string[]>([])
  const open = notices.filter(({ text }) => !closed.includes(text))
  // Stands after the hooks, so the subscription and the closed notices outlast the time in which
  // nothing is shown.
  if (hidden) return null
  return (
    <div className={styles.notices}>
      <LostDrafts />
      {open.map(({ title, text }) => (
        <Notice
          key={title}
          tone="warning"
          title={title}
          // It comes back when there is more to say.
          onClose={() => setClosed([...closed, text])}
        >
          {text}
        </Notice>
      ))}
    </div>
  )
}

function useProblems() {
  const workspacePath = useAppStore((store) => store.workspacePath)
  const [problems, setProblems] = useState<WorkspaceProblems | null>(null)
  useEffect(() => {
    if (workspacePath === null) return
    // Set once an event has arrived or the effect has ended. The answer to the first question is
    // then dropped, as it could overwrite newer news or belong to a workspace that is no longer
    // open.
    let isOld = false
    const end = BridgeClient.onWorkspaceProblemsChanged((news) => {
      isOld = true
      setProblems(news)
    })
    // Asked after subscribing, so that no change can slip through between the answer and the first
    // event.
    BridgeClient.workspaceProblems()
      .then((known) => isOld || setProblems(known))
      .catch((error) => rendererDiagnostics.capture('renderer.recovery', error))
    return () => {
      isOld = true
      end()
    }
  }, [workspacePath])
  return problems
}

function problemNotices(problems: WorkspaceProblems | null) {
  if (!problems) return []
  const { interruptedChanges, nameClashes, unreadable, isWatched } = problems
  const notices: { title: string; text: string }[] = []
  if (interruptedChanges.length) {
    // Each interrupted change is a list of names that may be empty. Changes without a single name
    // among them get the second text.
    const names = interruptedChanges.flat()
    notices.push({
      title: 'Tavrin ended in the middle of a change',
      text: names.length
        ? `It concerned ${listed(names)}. You have edited this since, so it was left alone: check whether it is as you want it.`
        : 'No readable record of it is left. Check what you changed last.',
    })
  }
  if (nameClashes.length) {
    // A clash becomes one text, such as “A.md” and “a.md”, so the shortening below counts clashes
    // and not files.
    const groups = nameClashes.map((names) => names.map(quoted).join(' and '))
    notices.push({
      title: 'Some files differ only in the capital letters of their names',
      text: `On most computers they would be one file: ${shortened(groups)}. Only the first is shown, and no backup can be made until you rename the other.`,
    })
  }
  if (unreadable.length)
    notices.push({
      title: 'A part of your memory can’t be read',
      text: `Check who may open ${listed(unreadable)}. Tavrin tries again by itself.`,
    })
  if (!isWatched)
    notices.push({
      title: 'Changes by other programs are not noticed',
      text: 'They use all that this computer can watch. What they change in your memory shows after the next start.',
    })
  return notices
}

const mostNames = 3

const quoted = (name: string) => `“${name}”`
const listed = (names: string[]) => shortened(names.map(quoted))

/**
 * Five texts give the first three and “and 2 more”; three or fewer are listed in full.
 */
function shortened(texts: string[]) {
  const more = texts.length - mostNames
  return texts.slice(0, mostNames).join(', ') + (more > 0 ? ` and ${more} more` : '')
}
