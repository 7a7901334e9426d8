/*
 * Renders the start view of the import: a form for a shared link, a switch between sources, a card
 * for sources that are fed by a file, and the collections of the chosen source. The sections pass
 * nothing to each other; they read the choice store from the import context and call its methods,
 * so choosing a source or a file changes the store and the grid follows. What the card and the
 * grid show depends on the source's status and on whether exportTexts has its id.
 */
import { FileInput, FolderOpen, TriangleAlert } from 'lucide-react'
import { type FormEvent, useId } from 'react'
import type { ImportContainer } from '../../../../shared/records/conversationImports.ts'
import { Button } from '../../shell/elements/Button.tsx'
import { EmptyState } from '../../shell/elements/EmptyState.tsx'
import { LoadingPanel } from '../../shell/elements/LoadingPanel.tsx'
import { TextField } from '../../shell/elements/TextField.tsx'
import { useTimeFormat } from '../../shell/state/useTimeFormat.ts'
import { browsableSources } from './chooseDefaultImportSource.ts'
import styles from './ImportCatalog.module.css'
import { useImport } from './ImportVisit.ts'
import { collectionDisplayName, collectionProviderLabel, importDateText } from './importTexts.ts'

/** Where conversations can come from. */
export function ImportCatalog() {
  return (
    <div className={styles.catalog}>
      <SharedLinkCard />
      <ImportSourcePicker />
      <ExportCard />
      <ImportCollectionGrid />
    </div>
  )
}

/** The source that is shown. */
function useSource() {
  const { choice } = useImport()
  // Undefined until the sources are read, or when none is chosen, so callers must allow for a
  // missing source. The stored object itself is returned, which keeps the result stable until that
  // source is replaced.
  return choice.use(({ sources, sourceId }) => sources.find((one) => one.sourceId === sourceId))
}

/** Another source would only mix with what is being read or imported. */
function useIsBusy() {
  const { choice, work } = useImport()
  // Both selectors yield a boolean, so the caller renders again when it flips and not with each
  // step of an import.
  const isReading = choice.use((state) => state.reading !== null)
  const isImporting = work.use((state) => state.progress !== null)
  return isReading || isImporting
}

/**
 * The mark in a source button has no text, so these give it its accessible name.
 */
const statusLabels = {
  available: 'Available',
  unavailable: 'Unavailable',
  unsupported: 'Unsupported',
}

function ImportSourcePicker() {
  const { choice } = useImport()
  const { sources, sourceId } = choice.use()
  const isBusy = useIsBusy()
  const browsable = browsableSources(sources)
  // With fewer than two sources there is nothing to switch between. The return comes after the
  // hooks, whose order must stay the same in each render.
  if (browsable.length < 2) return null
  return (
    <nav aria-label="Conversation source" className={styles.sources}>
      {browsable.map((source) => (
        <button
          key={source.sourceId}
          type="button"
          aria-pressed={source.sourceId === sourceId}
          disabled={isBusy}
          onClick={() => choice.chooseSource(source.sourceId)}
        >
          <span role="img" aria-label={statusLabels[source.status]} data-status={source.status} />
          {source.displayName}
        </button>
      ))}
    </nav>
  )
}

/**
 * Keyed by source id. An entry here is what makes a source count as one that reads a file:
 * ExportCard appears for it, and the grid stays away until the source is available.
 */
const exportTexts: Record<string, { title: string; text: string; button: string }> = {
  'tav-export': {
    title: 'Bring conversations from Tavrin',
    text: 'Choose a Tavrin conversation export, then preview and select the conversations to bring into this workspace.',
    button: 'Choose Tavrin export',
  },
  'chatgpt-export': {
    title: 'Bring your ChatGPT conversations',
    text: 'In ChatGPT, open Settings → Data controls → Export data. Choose the downloaded ZIP or conversations.json, then select which conversations to import.',
    button: 'Choose ChatGPT export',
  },
}

/** For a source whose conversations lie in a file that the user chooses. */
function ExportCard() {
  const { choice } = useImport()
  const isReading = choice.use((state) => state.reading === 'export')
  const isBusy = useIsBusy()
  const source = useSource()
  const texts = source && exportTexts[source.sourceId]
  // Covers both a missing source and one that has no entry above.
  if (!texts) return null
  // An available source already has its export, so the button loses its primary look and offers to
  // choose another one.
  const isChosen = source.status === 'available'
  return (
    <section className={styles.card}>
      <div>
        <h2>{texts.title}</h2>
        <p>{texts.text}</p>
      </div>
      <Button
        kind={isChosen ? 'plain' : 'primary'}
        icon={<FileInput size={16} aria-hidden />}
        busy={isReading}
        disabled={isBusy}
        onClick={() => choice.chooseExport()}
      >
        {isReading ? 'Reading export…' : isChosen ? 'Choose another export' : texts.button}
      </Button>
    </section>
  )
}

/**
 * The order of the checks matters. While the first read runs there is no source yet, so a later
 * check placed first would call it unavailable although it is only loading.
 */
function ImportCollectionGrid() {
  const { choice } = useImport()
  const { collections, reading, failure } = choice.use()
  const source = useSource()
  const isAvailable = source?.status === 'available'
  // Only this kind of reading replaces the grid; during a refresh or the reading of an export, the
  // present collections stay in view.
  if (reading === 'collections')
    return <LoadingPanel>Loading conversation collections…</LoadingPanel>
  // The page says above why there is none.
  if (!source && failure) return null
  // ExportCard already asks for the file, so a second panel about an unavailable source would only
  // distract from it.
  if (source && exportTexts[source.sourceId] && !isAvailable) return null
  // Also reached when no source was found and nothing failed; the fallback texts are for that
  // case.
  if (!isAvailable)
    return (
      <EmptyState
        icon={<TriangleAlert size={24} strokeWidth={1.5} />}
        title={`${source?.displayName ?? 'Conversation source'} unavailable`}
        text={source?.message ?? 'No supported local conversation source was found.'}
      />
    )
  if (collections.length === 0)
    return (
      <EmptyState
        icon={<FolderOpen size={24} strokeWidth={1.5} />}
        title="No eligible conversations"
        text="No conversations were found in this source."
      />
    )
  // A name held by two or more collections makes their cards add a part of the id. With Notes,
  // Notes and Work, the first two are marked and Work is not.
  return (
    <ul aria-label="Conversation collections" className={styles.grid}>
      {collections.map((collection) => (
        <li key={collection.containerId}>
          <CollectionCard
            collection={collection}
            isNameShared={collections.filter(({ name }) => name === collection.name).length > 1}
          />
        </li>
      ))}
    </ul>
  )
}

interface CollectionProps {
  collection: ImportContainer
  /** Only its id tells it from another one. */
  isNameShared: boolean
}

function CollectionCard({ collection, isNameShared }: CollectionProps) {
  const { containerId, name, providerLabel, recentActivityAt, parsingWarning } = collection
  const { eligibleConversationCount: eligible, alreadyImportedCount: imported } = collection
  const { choice } = useImport()
  const format = useTimeFormat()
  // The last six characters are enough to tell cards of the same name apart at a glance: the id
  // 'project-a1b2c3' is shown as 'source a1b2c3'.
  return (
    <button
      type="button"
      className={styles.collection}
      onClick={() => choice.openCollection(containerId)}
    >
      <small>
        {collectionProviderLabel(name, providerLabel)}
        {isNameShared && ` · source ${containerId.slice(-6)}`}
      </small>
      <strong dir="auto">{collectionDisplayName(name)}</strong>
      <dl>
        <Fact name="Recent activity" value={importDateText(recentActivityAt, format)} />
        <Fact name="Eligible" value={eligible.toLocaleString()} />
        <Fact name="Imported" value={imported.toLocaleString()} />
      </dl>
      {parsingWarning && (
        <span className={styles.warning}>
          <TriangleAlert size={14} aria-hidden />
          {parsingWarning}
        </span>
      )}
    </button>
  )
}

/**
 * Compares the formatted text, so a count must arrive as '0' to be marked for the styles.
 * Undefined leaves the attribute out altogether.
 */
function Fact({ name, value }: { name: string; value: string }) {
  return (
    <div>
      <dt>{name}</dt>
      <dd data-zero={value === '0' || undefined}>{value}</dd>
    </div>
  )
}

function SharedLinkCard() {
  const { choice } = useImport()
  // The link is kept in the store and not in this card, so it is still there after the user has
  // opened a view and come back.
  const { link, isResolving } = choice.use()
  const titleId = useId()
  const submit = (event: FormEvent) => {
    // Without this the browser would submit the form itself and load the page anew. The promise
    // needs no handler, since resolveLink turns failures into state.
    event.preventDefault()
    void choice.resolveLink()
  }
  return (
    <section aria-labelledby={titleId} className={styles.shared}>
      <h2 id={titleId}>Import from a shared link</h2>
      {/* The application says in the page what is wrong with a link. */}
      <form noValidate onSubmit={submit}>
        <TextField
          label="Shared conversation link"
          hiddenLabel
          type="url"
          autoComplete="off"
          spellCheck={false}
          maxLength={2048}
          placeholder="https://claude.ai/share/…"
          value={link}
          onChange={(event) => choice.writeLink(event.target.value)}
        />
        <Button type="submit" busy={isResolving} disabled={isResolving || !link.trim()}>
          {isResolving ? 'Reading…' : 'Preview chat'}
        </Button>
      </form>
    </section>
  )
}
