/*
 * Lets the user pick past conversations from an import source and adds them to the set-up's
 * sources. The choice runs in steps: source, then collection, then a page of conversations, and a
 * change at one step clears what was read for the later ones. The component only draws; the hook
 * below it holds the state and makes the bridge calls. Reads and the final add share one action,
 * so they also share the busy flag and the failure message.
 */
import { useEffect, useId, useState } from 'react'
import type {
  ConversationImportSource,
  ImportCandidatePage,
  ImportContainer,
} from '../../../../../shared/records/conversationImports.ts'
import type { SetupSourceSelection } from '../../../../../shared/records/setupSources.ts'
import { BridgeClient } from '../../client/BridgeClient.ts'
import { stepErrorMessage } from '../../client/bridgeErrors.ts'
import { Button } from '../../elements/Button.tsx'
import { Checkbox } from '../../elements/Checkbox.tsx'
import { Notice } from '../../elements/Notice.tsx'
import { Picker } from '../../elements/Picker.tsx'
import { useAction } from '../../state/useAction.ts'
import styles from './ConversationHistoryPicker.module.css'

interface Props {
  /**
   * Called only after the bridge has accepted the selection, with the sources it returned. On
   * failure the picker keeps its state and shows the message.
   */
  onAdded: (sources: SetupSourceSelection[]) => void
}

/** Which earlier conversations with other assistants Tavrin may learn from. */
export function ConversationHistoryPicker({ onAdded }: Props) {
  const picker = useHistoryChoice(onAdded)
  const { sources, sourceId, collections, containerId, page, isBusy, failure } = picker
  const titleId = useId()
  return (
    <section className={styles.picker} aria-labelledby={titleId}>
      <h3 id={titleId}>Select conversation history</h3>
      <div className={styles.fields}>
        <Picker
          label="Source"
          value={sourceId}
          options={[
            { value: '', label: 'Choose a source', disabled: true },
            ...sources.map((source) => ({
              value: source.sourceId,
              label: `${source.displayName}${source.status === 'available' ? '' : ' · unavailable'}`,
              disabled: source.status !== 'available',
            })),
          ]}
          onChange={picker.chooseSource}
        />
        {sourceId && (
          <Picker
            label="Collection"
            value={containerId}
            options={[
              { value: '', label: 'Choose a collection', disabled: true },
              ...collections.map(({ containerId: value, name, eligibleConversationCount }) => ({
                value,
                label: `${name} · ${eligibleConversationCount.toLocaleString()}`,
              })),
            ]}
            onChange={picker.chooseCollection}
          />
        )}
      </div>
      {page && (
        <>
          <Checkbox
            label="Select the whole collection"
            checked={picker.isWhole}
            onChange={() => picker.setWhole(!picker.isWhole)}
          />
          <ul className={styles.conversations} aria-label="Conversations">
            {page.items.map(({ externalConversationId: id, title }) => (
              <li key={id}>
                <Checkbox
                  label={title}
                  checked={picker.isChosen(id)}
                  onChange={() => picker.toggle(id)}
                />
              </li>
            ))}
          </ul>
          <div className={styles.buttons}>
            {page.nextCursor && (
              <Button small kind="quiet" disabled={isBusy} onClick={picker.showMore}>
                More conversations
              </Button>
            )}
            <Button small disabled={isBusy || !picker.canAdd} onClick={picker.add}>
              Add selected history
            </Button>
          </div>
        </>
      )}
      {failure && <Notice tone="danger">{failure}</Notice>}
    </section>
  )
}

/**
 * One shared empty set serves as the cleared state. It is typed read-only because it must never be
 * changed in place.
 */
const none: ReadonlySet<string> = new Set()

/**
 * Holds the three-step choice and the marks. The whole-collection switch survives a change of
 * source or collection, while the marks do not, since their ids belong to the collection they were
 * made in.
 */
function useHistoryChoice(onAdded: Props['onAdded']) {
  const [sources, setSources] = useState<ConversationImportSource[]>([])
  const [sourceId, setSourceId] = useState('')
  const [collections, setCollections] = useState<ImportContainer[]>([])
  const [containerId, setContainerId] = useState('')
  const [page, setPage] = useState<ImportCandidatePage | null>(null)
  const [isWhole, setWhole] = useState(true)
  /** Those that differ from the rest: left out of a whole collection, else the chosen ones. */
  const [marked, setMarked] = useState(none)
  const { run, running, failure, stop } = useAction<'read' | 'add'>()

  useEffect(() => {
    void run(
      'read',
      async (signal) => {
        const found = await BridgeClient.conversationImportSources()
        // An aborted read must not write its answer, or a slow reply for an earlier choice could
        // replace the lists of the current one.
        if (!signal.aborted) setSources(found)
      },
      stepErrorMessage,
    )
  }, [run])

  // Reads one page of up to 50 conversations. The container is a parameter because the state still
  // holds the old id in the render in which a collection is chosen. A null cursor asks for the
  // first page.
  const list = (container: string, cursor: string | null) =>
    run(
      'read',
      async (signal) => {
        const found = await BridgeClient.listConversationImports({
          sourceId,
          containerId: container,
          cursor,
          scope: 'all',
          text: '',
          limit: 50,
        })
        // The new page replaces the one shown and is not appended. Marks made on earlier pages
        // stay in the set and still count when the history is added.
        if (!signal.aborted) setPage(found)
      },
      stepErrorMessage,
    )

  return {
    sources,
    sourceId,
    collections,
    containerId,
    page,
    isWhole,
    failure,
    isBusy: running !== null,
    canAdd: isWhole || marked.size > 0,
    // With the whole collection selected, an unmarked id counts as chosen (false !== true) and a
    // marked one does not. Without it, only marked ids are chosen (true !== false).
    isChosen: (id: string) => marked.has(id) !== isWhole,
    chooseSource(next: string) {
      // Stops the running read before the state is cleared, so that its answer does not arrive
      // under the new source.
      stop()
      setSourceId(next)
      setCollections([])
      setContainerId('')
      setPage(null)
      setMarked(none)
      void run(
        'read',
        async (signal) => {
          // Uses the argument, since sourceId in this closure is still the previous source.
          const { items } = await BridgeClient.conversationImportContainers(next)
          if (!signal.aborted) setCollections(items)
        },
        stepErrorMessage,
      )
    },
    chooseCollection(next: string) {
      stop()
      setContainerId(next)
      setPage(null)
      setMarked(none)
      void list(next, null)
    },
    showMore: () => list(containerId, page?.nextCursor ?? null),
    setWhole(whole: boolean) {
      setWhole(whole)
      // A mark changes its meaning with the switch. If marks were kept, the conversations just
      // left out would become the only ones chosen.
      setMarked(none)
    },
    toggle(id: string) {
      setMarked((before) => {
        // Works on a copy, because React skips an update that returns the same set. delete()
        // returns false when the id was absent, and only then is it added.
        const ids = new Set(before)
        if (!ids.delete(id)) ids.add(id)
        return ids
      })
    },
    add: () =>
      run(
        'add',
        async () => {
          // The marks go out as exclusions or as selections, never both. With the whole collection
          // and two marks, all is true, selected is empty and excluded holds the two ids.
          const ids = [...marked]
          onAdded(
            await BridgeClient.selectSetupHistory({
              sourceId,
              containerId,
              all: isWhole,
              selected: isWhole ? [] : ids,
              excluded: isWhole ? ids : [],
            }),
          )
        },
        stepErrorMessage,
      ),
  }
}
