import { openChosenWorkspace } from '../client/openWorkspaceIn.ts'
import { Button } from '../elements/Button.tsx'
import { Notice } from '../elements/Notice.tsx'
import { useAppStore } from '../state/AppStore.ts'
import { useAction } from '../state/useAction.ts'
import styles from './AppShell.module.css'

/** The open workspace is away: it comes back by itself, or the user shows its new place. */
export function LostWorkspace() {
  const failure = useAppStore((store) => store.workspaceFailure)
  const { run, running, failure: choiceFailure } = useAction<'choose'>()
  if (!failure) return null

  return (
    <Notice
      tone="danger"
      title="Your workspace can’t be reached"
      className={styles.error}
      action={
        <Button small busy={running !== null} onClick={() => run('choose', openChosenWorkspace)}>
          Choose folder
        </Button>
      }
    >
      {choiceFailure ?? failure}
    </Notice>
  )
}
