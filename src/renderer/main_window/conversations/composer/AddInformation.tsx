/*
 * Offers the menu behind the plus button, which adds files, a folder or a memory to the message.
 * Files and folders go through the bridge's chooser into the shared message, while picking a
 * memory is left to the parent, which shows the picker.
 */
import { BookOpen, FolderPlus, Paperclip, Plus } from 'lucide-react'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { IconButton } from '../../shell/elements/IconButton.tsx'
import { Menu } from '../../shell/elements/Menu.tsx'
import { useConversations } from '../ConversationController.ts'
import { isFull } from './mergeComposerContexts.ts'

interface Props {
  disabled: boolean
  onPickMemory: () => void
}

export function AddInformation({ disabled, onPickMemory }: Props) {
  const { message } = useConversations()
  // One attachment still under way is enough to disable the button, as is a full list of contexts.
  // It opens again when the count is back at 0 and there is room.
  const isBusy = message.use(({ attaching, contexts }) => attaching > 0 || isFull(contexts))
  // The chooser is passed as a function, not as a running promise, so it opens when attach calls
  // it and its outcome is handled there.
  const choose = (kind: 'files' | 'folder') =>
    void message.attach(() => BridgeClient.chooseConversationContext(kind))
  return (
    <Menu
      label="Add information"
      align="start"
      items={[
        {
          label: 'Attach files',
          hint: 'Documents, images, audio, or video',
          icon: <Paperclip size={18} strokeWidth={1.75} />,
          onChoose: () => choose('files'),
        },
        {
          label: 'Add folder',
          hint: 'Files to use for this message',
          icon: <FolderPlus size={18} strokeWidth={1.75} />,
          onChoose: () => choose('folder'),
        },
        {
          label: 'Reference memory',
          hint: 'Person, project, meeting, or note',
          icon: <BookOpen size={18} strokeWidth={1.75} />,
          onChoose: onPickMemory,
        },
      ]}
      renderButton={(button) => (
        <IconButton
          {...button}
          label="Add information"
          icon={<Plus size={20} strokeWidth={1.75} />}
          disabled={disabled || isBusy}
        />
      )}
    />
  )
}
