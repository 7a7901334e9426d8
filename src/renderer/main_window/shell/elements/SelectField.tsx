/*
 * Parts the label's texts from the props for a native `select`, and puts that inside a `Field`.
 */
import type { ComponentProps } from 'react'
import { Field, type FieldTexts, fieldParts } from './Field.tsx'

/** A choice among `<option>` children. */
export function SelectField(props: FieldTexts & ComponentProps<'select'>) {
  const { texts, control } = fieldParts(props)
  // The `id` and `className` from `Field` win over the caller's.
  return <Field {...texts}>{(given) => <select {...control} {...given} />}</Field>
}
