/*
 * Ties a checkbox to its label and optional note through one id. The caller's props can replace
 * `aria-describedby`, but not the type.
 */
import { type ComponentProps, type ReactNode, useId } from 'react'
import styles from './fields.module.css'
import { joinClasses } from './joinClasses.ts'
import { useFocusKeeping } from './useFocusKeeping.ts'

interface Props extends ComponentProps<'input'> {
  label: ReactNode
  description?: ReactNode
}

export function Checkbox({ label, description, disabled, className, ...input }: Props) {
  const ownId = useId()
  // The caller's id comes first, so that others can point to the input; the generated one keeps
  // several checkboxes apart.
  const { id = ownId } = input
  const focusKeeping = useFocusKeeping(disabled)
  return (
    <div className={joinClasses(styles.check, className)}>
      <input
        aria-describedby={description ? `${id}-note` : undefined}
        {...input}
        id={id}
        {...focusKeeping}
        type="checkbox"
      />
      <label htmlFor={id}>{label}</label>
      {description && (
        <p id={`${id}-note`} className={styles.hint}>
          {description}
        </p>
      )}
    </div>
  )
}
