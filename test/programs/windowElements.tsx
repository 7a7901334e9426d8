import { useState } from 'react'
import { createRoot } from 'react-dom/client'
import {
  AppDialog,
  DialogBody,
  DialogHeader,
} from '../../src/renderer/main_window/shell/elements/AppDialog.tsx'
import { Button } from '../../src/renderer/main_window/shell/elements/Button.tsx'
import { Menu } from '../../src/renderer/main_window/shell/elements/Menu.tsx'
import { Picker } from '../../src/renderer/main_window/shell/elements/Picker.tsx'
import { Popover } from '../../src/renderer/main_window/shell/elements/Popover.tsx'

const colors = ['Blue', 'Green', 'Red'].map((label) => ({ value: label, label }))

function Sheet({ title, onClose }: { title: string; onClose: () => void }) {
  const [color, setColor] = useState('Green')
  const [dialog, setDialog] = useState<string | null>(null)
  const items = [
    { label: 'Rename', onChoose: () => setDialog('Rename') },
    { label: 'Archive', disabled: true, onChoose: () => setDialog('Archive') },
    { label: 'Trash', danger: true, onChoose: () => setDialog('Trash') },
  ]
  return (
    <AppDialog ariaLabel={title} size="small" onRequestClose={onClose}>
      <DialogHeader title={title} />
      <DialogBody>
        <Menu
          label="Actions"
          items={items}
          renderButton={(button) => <Button {...button}>Actions</Button>}
        />
        <Popover label="Look" renderButton={(button) => <Button {...button}>Look</Button>}>
          <Picker label="Color" value={color} options={colors} onChange={setColor} />
        </Popover>
      </DialogBody>
      {dialog && <Sheet title={dialog} onClose={() => setDialog(null)} />}
    </AppDialog>
  )
}

function Window() {
  const [isOpen, setOpen] = useState(false)
  return (
    <>
      <Button onClick={() => setOpen(true)}>Open</Button>
      {isOpen && <Sheet title="Sheet" onClose={() => setOpen(false)} />}
    </>
  )
}

createRoot(document.getElementById('root')!).render(<Window />)
