/*
 * Asks the bridge how many conversations the trash holds before it offers to delete them, so the
 * dialog names the current number and not that of the loaded rows. The count does double duty as
 * the dialog's switch: above zero it is open, and closing sets it back to zero. The deleting
 * itself is left to the library, which then reloads the lists.
 */
import { Trash2 } from 'lucide-react'
import { useState } from 'react'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { Button } from '../../shell/elements/Button.tsx'
import { ConfirmDialog } from '../../shell/elements/ConfirmDialog.tsx'
import { countLabel } from '../../shell/helpers/countLabel.ts'
import { useAction } from '../../shell/state/useAction.ts'
import { useConversations } from '../ConversationController.ts'

/** Asks before anything is gone for good. */
export function EmptyTrashButton() {
  const { library } = useConversations()
  const [count, setCount] = useState(0)
  const { run, running, failure } = useAction()
  const check = () =>
    run('check', async () => {
      // One row is enough, since only the total is used.
      const { total } = await BridgeClient.listConversations({ scope: 'trash', limit: 1 })
      setCount(total)
      // Nothing is left to delete, so no dialog opens. The list that still offered the button may
      // be out of date and is read again.
      if (total === 0) await library.reload()
    })
  return (
    <>
      <Button kind="quiet" small disabled={running !== null} onClick={check}>
        {running ? 'Checking trash…' : 'Empty trash'}
      </Button>
      {failure && <p role="alert">{failure}</p>}
      {count > 0 && (
        <ConfirmDialog
          eyebrow="Permanent deletion"
          title="Empty conversation trash?"
          icon={<Trash2 size={16} aria-hidden />}
          actionLabel="Empty trash"
          runningLabel="Emptying…"
          onConfirm={() => library.emptyTrash()}
          onClose={() => setCount(0)}
        >
          This will permanently delete {countLabel(count, 'conversation')}. This action cannot be
          undone.
        </ConfirmDialog>
      )}
    </>
  )
}
