/*
 * Edits the memory collections as a draft and saves the whole list together, with the maintenance
 * controls below, which save by themselves through `settings`. Edits, additions and removals all
 * pass through `change`; only `saveCollections` writes the list to the bridge. The `cards` element
 * is used to move the focus and to find invalid fields, and relies on having one child per
 * collection in the same order.
 */
import { Plus } from 'lucide-react'
import { useRef } from 'react'
import type { MemoryCollection } from '../../../../shared/memory/memoryDocument.ts'
import { BridgeClient } from '../client/BridgeClient.ts'
import { Button } from '../elements/Button.tsx'
import { Disclosure } from '../elements/Disclosure.tsx'
import { SettingsSection } from '../elements/SettingsSection.tsx'
import { StatusPill } from '../elements/StatusPill.tsx'
import { useAppStore } from '../state/AppStore.ts'
import { addCollection, removeCollection } from './editCollections.ts'
import { MemoryMaintenance } from './MemoryMaintenance.tsx'
import styles from './MemorySection.module.css'
import { OrganizationCard } from './OrganizationCard.tsx'
import { useDraft } from './useDraft.ts'
import { useManifestSave } from './useManifestSave.ts'
import type { usePolicySettings } from './usePolicySettings.ts'

/**
 * One shared array, so that the fallback keeps its identity; a `[]` written in place would give
 * `useDraft` a new value on every render.
 */
const noCollections: MemoryCollection[] = []

export function MemorySection({ settings }: { settings: ReturnType<typeof usePolicySettings> }) {
  const saved = useAppStore((state) => state.manifest?.collections)
  const [collections, setCollections] = useDraft(saved ?? noCollections)
  const cards = useRef<HTMLDivElement>(null)
  const { save, isSaving, isSaved, hideSavedNotice } = useManifestSave()

  // Expects a new array, never the old one altered: the cards' edits come from `collections.with`,
  // which copies, and set the edited collection's `order` to its index.
  const change = (changed: MemoryCollection[]) => {
    setCollections(changed)
    hideSavedNotice()
  }
  const add = () => {
    change(addCollection(collections))
    // The new card is not in the DOM until React has rendered the draft, hence the wait for the
    // next frame. It must be the last card, with the name as its first input. Selecting the text
    // lets typing replace it.
    requestAnimationFrame(() => {
      const name = cards.current?.lastElementChild?.querySelector('input')
      name?.focus()
      name?.select()
    })
  }
  // The focus moves before the draft changes, while positions still match `order`. For the first
  // card `children[-1]` is undefined, and the focus is not moved.
  const remove = (order: number) => {
    // The pressed button goes with its card; the keyboard goes on at the one before.
    cards.current?.children[order - 1]?.querySelector('summary')?.focus()
    change(removeCollection(collections, collections[order]!.id))
  }
  const saveCollections = async () => {
    // The check reads the rendered fields, not the draft: the first one marked `aria-invalid`
    // stops the save before the bridge is called.
    const unnamed = cards.current?.querySelector<HTMLElement>('[aria-invalid]')
    if (unnamed) {
      // A field inside a closed `details` can't take the focus, so its card is opened first.
      unnamed.closest('details')!.open = true
      unnamed.focus()
      return
    }
    // Without a manifest in return the draft stays as typed, ready for another try.
    const manifest = await save(() => BridgeClient.updateMemoryOrganization(collections))
    // Also when nothing new was saved: the application tidies what was typed.
    if (manifest) setCollections(manifest.collections)
  }

  return (
    <SettingsSection
      title="Memory"
      summary={`${collections.length.toLocaleString()} collections`}
      anchor="authority"
    >
      <header className={styles.heading}>
        <h3>Collections</h3>
        <Button kind="quiet" icon={<Plus size={16} aria-hidden />} onClick={add}>
          Add collection
        </Button>
      </header>
      <div ref={cards} className={styles.cards}>
        {collections.map((collection, order) => (
          <OrganizationCard
            key={collection.id}
            collection={collection}
            onChange={(changed) => change(collections.with(order, { ...changed, order }))}
            onRemove={collection.system ? undefined : () => remove(order)}
          />
        ))}
      </div>
      <div className={styles.actions}>
        <Button
          kind="primary"
          disabled={!saved || isSaving}
          busy={isSaving}
          onClick={saveCollections}
        >
          {isSaving ? 'Saving…' : 'Save memory organization'}
        </Button>
        <div role="status">{isSaved && <StatusPill tone="good">Regions updated</StatusPill>}</div>
      </div>
      <Disclosure title="How collections work" className={styles.help}>
        <p>
          Collections organize your memories. A collection's role determines how Tavrin uses and
          updates them. Memories that do not match a collection appear in Unclassified.
        </p>
      </Disclosure>
      <MemoryMaintenance settings={settings} />
    </SettingsSection>
  )
}
