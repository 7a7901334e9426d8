/*
 * Renders a page of the main window's shared elements: a button that opens a sheet, a scrolling
 * list and a button below it. The sheet holds a menu, a popover with a picker, a date field and
 * tabs, and its menu can open a second sheet or a confirmation within it. Each sheet keeps its own
 * state, while the count of tries to empty the trash belongs to the page.
 */
import { useState } from 'react'
import { createRoot } from 'react-dom/client'
import { ActionRow } from '../../src/renderer/main_window/shell/elements/ActionRow.tsx'
import {
  AppDialog,
  DialogBody,
  DialogHeader,
} from '../../src/renderer/main_window/shell/elements/AppDialog.tsx'
import { Button } from '../../src/renderer/main_window/shell/elements/Button.tsx'
import { ConfirmDialog } from '../../src/renderer/main_window/shell/elements/ConfirmDialog.tsx'
import { DateField } from '../../src/renderer/main_window/shell/elements/DateField.tsx'
import { Menu } from '../../src/renderer/main_window/shell/elements/Menu.tsx'
import { Picker } from '../../src/renderer/main_window/shell/elements/Picker.tsx'
import { Popover } from '../../src/renderer/main_window/shell/elements/Popover.tsx'
import { TabPanel, Tabs } from '../../src/renderer/main_window/shell/elements/Tabs.tsx'

const colors = ['Blue', 'Green', 'Red'].map((label) => ({ value: label, label }))
/**
 * A hundred rows are far more than the list's 200 pixels can show, so it has to scroll.
 */
const tasks = Array.from({ length: 100 }, (_, index) => `Task ${index + 1}`)
const views = [
  { id: 'text', label: 'Text' },
  { id: 'history', label: 'History', count: 3 },
]

/**
 * Choosing Rename renders another `Sheet` inside this one, to any depth. The inner one starts from
 * the defaults, Green and Text, whatever was chosen outside, and loses its state when closed.
 */
function Sheet({ title, onClose }: { title: string; onClose: () => void }) {
  const [color, setColor] = useState('Green')
  const [view, setView] = useState('text')
  const [date, setDate] = useState('2030-05-15')
  // One value stands for both dialogs, so a sheet has at most one of them open; null means
  // neither.
  const [opened, setOpened] = useState<'rename' | 'trash' | null>(null)
  const close = () => setOpened(null)
  const items = [
    { label: 'Rename', onChoose: () => setOpened('rename') },
    { label: 'Archive', disabled: true, onChoose: close },
    { label: 'Trash', danger: true, onChoose: () => setOpened('trash') },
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
        <DateField label="Due" hint={`Due ${date}`} value={date} onChange={setDate} />
        <Tabs name="views" label="Views" tabs={views} chosen={view} onChoose={setView} />
        <TabPanel name="views" chosen={view}>
          The {view} of it
        </TabPanel>
      </DialogBody>
      {opened === 'rename' && <Sheet title="Rename" onClose={close} />}
      {opened === 'trash' && (
        <ConfirmDialog
          title="Empty the trash?"
          actionLabel="Empty trash"
          onConfirm={emptyTrash}
          onClose={close}
        >
          This can’t be undone.
        </ConfirmDialog>
      )}
    </AppDialog>
  )
}

/**
 * Counted outside the components, so closing and reopening the dialog does not start again. The
 * count is compared before it is raised: the first call sees 0 and fails, the second sees 1 and
 * succeeds.
 */
let tries = 0
/**
 * Being async, it hands its error to `ConfirmDialog` as a rejected promise and not as an exception
 * in the click.
 */
async function emptyTrash() {
  if (tries++ === 0) throw new Error('The disk is away.')
}

/**
 * The sheet is mounted only while `isOpen` is true, so each opening begins with fresh state.
 */
function Window() {
  const [isOpen, setOpen] = useState(false)
  return (
    <main>
      <h1>Elements</h1>
      <Button onClick={() => setOpen(true)}>Open</Button>
      <ul style={{ height: 200, overflow: 'auto' }}>
        {tasks.map((task) => (
          <ActionRow key={task} title={task} actions={<Button>Edit {task}</Button>} />
        ))}
      </ul>
      <Button>Below</Button>
      {isOpen && <Sheet title="Sheet" onClose={() => setOpen(false)} />}
    </main>
  )
}

createRoot(document.getElementById('root')!).render(<Window />)
