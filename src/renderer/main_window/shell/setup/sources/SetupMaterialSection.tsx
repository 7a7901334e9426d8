/*
 * Lets the user add documents, folders and past conversations as sources, and lists the chosen
 * ones with their progress. The list belongs to the caller: adding and removing go through the
 * bridge, and the sources it returns are handed to onSources. Choosing files and removing sources
 * share one action and one failure message, while the conversation picker reports its own
 * failures.
 */
import { FileText, MessagesSquare, Plus } from 'lucide-react'
import { useState } from 'react'
import type { SetupSourceSelection } from '../../../../../shared/records/setupSources.ts'
import { BridgeClient } from '../../client/BridgeClient.ts'
import { stepErrorMessage } from '../../client/bridgeErrors.ts'
import { Button } from '../../elements/Button.tsx'
import { Notice } from '../../elements/Notice.tsx'
import { useAction } from '../../state/useAction.ts'
import { ChooseMaterialMenu } from './ChooseMaterialMenu.tsx'
import { ConversationHistoryPicker } from './ConversationHistoryPicker.tsx'
import styles from './SetupSourcesScreen.module.css'

interface Props {
  /**
   * Shown as given. Nothing is added or removed here ahead of the bridge's answer, so a failed
   * call leaves the list as it was.
   */
  sources: readonly SetupSourceSelection[]
  onSources: (sources: SetupSourceSelection[]) => void
}

/** Documents, folders and earlier conversations from which Tavrin may learn. */
export function SetupMaterialSection({ sources, onSources }: Props) {
  const [isPicking, setPicking] = useState(false)
  // Runs are keyed by a string, either the word choose or a source's id. The pending keys
  // therefore lock only the control that started the run, and other sources can be removed
  // meanwhile.
  const { run, pending, failure } = useAction<string>()
  const choose = (mode: 'files' | 'folders') =>
    run(
      'choose',
      async () => onSources(await BridgeClient.chooseSetupSources('documents', mode)),
      stepErrorMessage,
    )
  // The source's id serves as the run's key, which its Remove button looks for among the pending
  // ones.
  const remove = (id: string) =>
    run(id, async () => onSources(await BridgeClient.removeSetupSource(id)), stepErrorMessage)
  return (
    <section className={styles.section} aria-labelledby="setup-material">
      <div>
        <div className={styles.line}>
          <h2 id="setup-material">Documents and past conversations</h2>
          <span className={styles.tag}>Optional</span>
        </div>
        <p className={styles.note}>
          Help your Tavrin understand your projects, priorities, and background.
        </p>
      </div>
      <div className={styles.buttons}>
        <ChooseMaterialMenu
          label="Add files or folders"
          icon={<Plus size={14} aria-hidden />}
          disabled={pending.includes('choose')}
          onChoose={choose}
        />
        <Button
          small
          icon={<MessagesSquare size={14} aria-hidden />}
          aria-expanded={isPicking}
          onClick={() => setPicking(!isPicking)}
        >
          Import AI conversations
        </Button>
      </div>
      {isPicking && (
        <ConversationHistoryPicker
          onAdded={(added) => {
            // Reached only when the history was added, so the picker closes on success and stays
            // open with its message on failure. Closing unmounts it, and the next opening starts
            // from an empty choice.
            onSources(added)
            setPicking(false)
          }}
        />
      )}
      {failure && <Notice tone="danger">{failure}</Notice>}
      {sources.length > 0 && (
        <ul className={styles.sources} aria-label="Selected sources">
          {sources.map((source) => (
            <li key={source.id}>
              {source.kind === 'history' ? (
                <MessagesSquare size={16} aria-hidden />
              ) : (
                <FileText size={16} aria-hidden />
              )}
              <div>
                <strong>{source.label}</strong>
                <small>{progressOf(source)}</small>
                {source.problem && <small data-problem>{source.problem}</small>}
              </div>
              <Button
                small
                kind="quiet"
                aria-label={`Remove ${source.label}`}
                disabled={pending.includes(source.id)}
                onClick={() => remove(source.id)}
              >
                Remove
              </Button>
            </li>
          ))}
        </ul>
      )}
    </section>
  )
}

/**
 * Joins the parts that apply; false entries are filtered out before the join. With 1200 of 3000
 * done and 5 duplicates, an English locale gives the phase, then 1,200 of 3,000, then 5 already
 * retained. A null total drops the count, while a total of 0 still shows as 0 of 0, because the
 * test is against null.
 */
function progressOf({ phase, completed, total, duplicates }: SetupSourceSelection) {
  return [
    phase,
    total !== null && `${completed.toLocaleString()} of ${total.toLocaleString()}`,
    duplicates > 0 && `${duplicates.toLocaleString()} already retained`,
  ]
    .filter(Boolean)
    .join(' · ')
}
