/*
 * Lays out the import screen and decides which of three views fills it: a shared conversation, an
 * open collection or the catalog of sources. One visit is made for the mounted page and handed
 * down by context; its choice store holds what is browsed, its work store the running import. The
 * views change with the choice store alone, and a shared conversation takes precedence over an
 * open collection.
 */
import { ArrowLeft, RefreshCw } from 'lucide-react'
import { useEffect, useState } from 'react'
import { Button } from '../../shell/elements/Button.tsx'
import { FullPage } from '../../shell/elements/FullPage.tsx'
import { Notice } from '../../shell/elements/Notice.tsx'
import { ReturnToSetup } from '../../shell/setup/ReturnToSetup.tsx'
import styles from './ConversationImportPage.module.css'
import { ImportCatalog } from './ImportCatalog.tsx'
import { ImportCollection } from './ImportCollection.tsx'
import { ImportDock } from './ImportDock.tsx'
import { ImportContext, ImportVisit } from './ImportVisit.ts'
import { collectionDisplayName } from './importTexts.ts'
import { SharedConversation } from './SharedConversation.tsx'

/** Brings in what the user has discussed with other assistants. */
export function ConversationImportPage() {
  // The initializer keeps one visit for the life of the page. Building it in the render body would
  // lose sources, selection and progress with the next render.
  const [visit] = useState(() => new ImportVisit())
  const { choice, work } = visit
  const { reading, collectionId, shared, failure } = choice.use()
  // These selectors pick single values, so a step in the import's progress does not render the
  // whole page again.
  const importFailure = work.use((state) => state.failure)
  const isImporting = work.use((state) => state.progress !== null)
  // What begin returns is handed to React as the cleanup of the effect.
  useEffect(() => visit.begin(), [visit])

  const isInside = shared !== null || collectionId !== null
  return (
    <ImportContext value={visit}>
      <FullPage
        className={styles.page}
        title={<PageTitle visit={visit} />}
        controls={
          !shared && (
            <Button
              icon={<RefreshCw size={16} aria-hidden />}
              busy={reading === 'refresh'}
              disabled={reading !== null || isImporting}
              onClick={() => choice.refresh()}
            >
              Refresh
            </Button>
          )
        }
        footer={<ImportDock />}
      >
        <div className={styles.content} data-fills-page={isInside || undefined}>
          {failure && (
            <Notice tone="danger" onClose={() => choice.clearFailure()}>
              {failure}
            </Notice>
          )}
          {importFailure && (
            <Notice tone="danger" onClose={() => work.clearFailure()}>
              {importFailure}
            </Notice>
          )}
          {shared ? (
            <SharedConversation shared={shared} />
          ) : collectionId ? (
            <ImportCollection />
          ) : (
            <ImportCatalog />
          )}
        </div>
      </FullPage>
    </ImportContext>
  )
}

function PageTitle({ visit }: { visit: ImportVisit }) {
  const { collectionId, collections, page, shared } = visit.choice.use()
  const known = collections.find((collection) => collection.containerId === collectionId)
  // The container that came with the listing is preferred. Until the first page arrives, the name
  // comes from the collections already loaded, and if neither has it, a general title stands in.
  const collection = page?.container ?? known
  const isInside = shared !== null || collectionId !== null
  return (
    <div className={styles.title}>
      {isInside ? (
        <Button
          kind="quiet"
          icon={<ArrowLeft size={16} aria-hidden />}
          onClick={() => visit.showCollections()}
        >
          Collections
        </Button>
      ) : (
        <ReturnToSetup />
      )}
      <h1>
        {shared
          ? shared.preview.candidate.title
          : !isInside
            ? 'Import conversations'
            : collection
              ? collectionDisplayName(collection.name)
              : 'Conversation collection'}
      </h1>
    </div>
  )
}
