/*
 * Shows the fields of one memory collection and reports each edit as a whole new collection
 * through `onChange`, keeping no copy of its own. Most fields replace a single property; a change
 * of role goes through `changeRole` instead, and folders and tags are read from lines of text.
 * Only `ListField` has local state: the raw text, next to the list that was read from it.
 */
import { Trash2 } from 'lucide-react'
import { useState } from 'react'
import type { MemoryCollection, MemoryKind } from '../../../../shared/memory/memoryDocument.ts'
import { Checkbox } from '../elements/Checkbox.tsx'
import { Disclosure } from '../elements/Disclosure.tsx'
import { IconButton } from '../elements/IconButton.tsx'
import { Picker } from '../elements/Picker.tsx'
import { TextArea } from '../elements/TextArea.tsx'
import { TextField } from '../elements/TextField.tsx'
import { titleCaseSlug } from '../helpers/titleCaseSlug.ts'
import { CollectionColors, memoryKindLabel, StandardMemoryKinds } from '../memory/memoryKinds.ts'
import { changeRole, readFolderPaths, readTags } from './editCollections.ts'
import styles from './OrganizationCard.module.css'

interface Props {
  collection: MemoryCollection
  onChange: (collection: MemoryCollection) => void
  /** Absent for the collections that every memory needs. */
  onRemove?: () => void
}

/** The editor of one collection. */
export function OrganizationCard({ collection, onChange, onRemove }: Props) {
  // For a `system` collection the role can't be changed, but name, color, folders and tags can.
  // The checkbox sets `matchKinds` to the current role alone or to nothing, so ticking or
  // unticking it drops any other kinds held there.
  const { id, label, color, semanticRole, paths, matchKinds, tags, system } = collection
  return (
    <Disclosure
      className={styles.card}
      data-color={color}
      open={!system}
      title={label}
      note={`${roleLabel(semanticRole)} · ${paths[0] ?? 'No folder'}`}
    >
      <div className={styles.fields}>
        <TextField
          label="Region name"
          value={label}
          maxLength={80}
          error={label.trim() ? null : 'Enter a name for this region.'}
          onChange={(event) => onChange({ ...collection, label: event.target.value })}
        />
        <Picker
          label="Behavioral role"
          value={semanticRole}
          disabled={system}
          options={StandardMemoryKinds.map((kind) => ({ value: kind, label: roleLabel(kind) }))}
          onChange={(role) => onChange(changeRole(collection, role))}
        />
        <Picker
          label="Map color"
          value={color}
          options={CollectionColors.map((name) => ({ value: name, label: titleCaseSlug(name) }))}
          onChange={(color) => onChange({ ...collection, color })}
        />
        <ListField
          label="Folder paths"
          hint="one relative folder per line"
          placeholder="Relationships/Clients"
          values={paths}
          read={readFolderPaths}
          onChange={(changed) => onChange({ ...collection, paths: changed })}
        />
        <ListField
          label="Matching tags"
          hint="optional, one per line"
          placeholder="client"
          values={tags}
          read={readTags}
          onChange={(changed) => onChange({ ...collection, tags: changed })}
        />
      </div>
      <Checkbox
        className={styles.everyMemory}
        label={`Include every ${roleLabel(semanticRole).toLowerCase()} memory, regardless of folder.`}
        checked={matchKinds.includes(semanticRole)}
        onChange={(event) =>
          onChange({ ...collection, matchKinds: event.target.checked ? [semanticRole] : [] })
        }
      />
      <footer>
        <code>{id}</code>
        {onRemove ? (
          <IconButton label={`Remove ${label}`} icon={<Trash2 size={16} />} onClick={onRemove} />
        ) : (
          <small>Built-in behavior</small>
        )}
      </footer>
    </Disclosure>
  )
}

/**
 * Only `note` has its own wording here; other roles use the shared label. The checkbox puts it in
 * lower case: "Include every general note memory, regardless of folder."
 */
const roleLabel = (kind: MemoryKind) => (kind === 'note' ? 'General note' : memoryKindLabel(kind))

interface ListFieldProps {
  label: string
  hint: string
  placeholder: string
  values: string[]
  read: (text: string) => string[]
  onChange: (values: string[]) => void
}

/** Keeps the text as the user types it, until somebody else replaces the list. */
function ListField({ values, read, onChange, ...field }: ListFieldProps) {
  // `values` holds the very array last sent through `onChange`. As long as the parent hands that
  // same array back, the typed text is shown; any other array, even one with equal entries, is
  // shown as its entries joined by line breaks. So the parent must pass the list on uncopied, as
  // spreading the collection does. At first nothing matches, and the given list is shown.
  const [typed, setTyped] = useState({ text: '', values: [] as string[] })
  return (
    <TextArea
      {...field}
      rows={2}
      value={typed.values === values ? typed.text : values.join('\n')}
      onChange={(event) => {
        const text = event.target.value
        // Read once, so that the state and the parent get the same array; reading twice would
        // break the comparison by identity. The text would then be rebuilt from the list at each
        // key: where the reader drops empty lines, "Clients" followed by Enter would turn back
        // into "Clients", and no second line could be started.
        const changed = read(text)
        setTyped({ text, values: changed })
        onChange(changed)
      }}
    />
  )
}
