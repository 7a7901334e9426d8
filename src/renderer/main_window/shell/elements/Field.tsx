import { type ReactNode, useId } from 'react'
import styles from './fields.module.css'
import { joinClasses } from './joinClasses.ts'

export interface FieldTexts {
  label: string
  hint?: ReactNode
  /** Why the value can't be used. */
  error?: string | null
  /** The label is only read out, since the place already says what the field is. */
  hiddenLabel?: boolean
  className?: string
}

interface ControlProps {
  id: string
  className: string | undefined
  'aria-invalid': boolean | undefined
  'aria-describedby': string | undefined
}

/** The frame that every labelled field shares. */
export function Field({
  label,
  hint,
  error,
  hiddenLabel = false,
  className,
  children,
}: FieldTexts & { children: (control: ControlProps) => ReactNode }) {
  const id = useId()
  const note = `${id}-note`
  return (
    <div className={joinClasses(styles.field, className)}>
      <label htmlFor={id} className={hiddenLabel ? 'visuallyHidden' : styles.label}>
        {label}
      </label>
      {children({
        id,
        className: styles.control,
        'aria-invalid': error ? true : undefined,
        'aria-describedby': hint || error ? note : undefined,
      })}
      {(error || hint) && (
        <p id={note} className={error ? styles.error : styles.hint}>
          {error || hint}
        </p>
      )}
    </div>
  )
}

/** Parts a field's own texts from what belongs to the control in it. */
export function fieldParts<P extends FieldTexts>(props: P) {
  const { label, hint, error, hiddenLabel, className, ...control } = props
  return { texts: { label, hint, error, hiddenLabel, className }, control }
}
