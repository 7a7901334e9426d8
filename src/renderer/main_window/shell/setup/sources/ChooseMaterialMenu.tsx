/*
 * Renders a button that opens a two-entry menu and reports which entry was chosen, files or
 * folders. It opens no dialog itself; that is left to the caller's onChoose. The label names both
 * the menu and its button.
 */
import type { ReactNode } from 'react'
import { Button } from '../../elements/Button.tsx'
import { Menu } from '../../elements/Menu.tsx'

interface Props {
  label: string
  icon?: ReactNode
  disabled: boolean
  onChoose: (mode: 'files' | 'folders') => void
}

/** Asks which of the two the system's dialog should offer. */
export function ChooseMaterialMenu({ label, icon, disabled, onChoose }: Props) {
  return (
    <Menu
      label={label}
      items={[
        { label: 'Choose files', onChoose: () => onChoose('files') },
        { label: 'Choose folders', onChoose: () => onChoose('folders') },
      ]}
      renderButton={(button) => (
        <Button {...button} small icon={icon} disabled={disabled}>
          {label}
        </Button>
      )}
    />
  )
}
