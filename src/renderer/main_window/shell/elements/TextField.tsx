import type { ComponentProps } from 'react'
import { Field, type FieldTexts, fieldParts } from './Field.tsx'

/** One line of text with its label. */
export function TextField(props: FieldTexts & ComponentProps<'input'>) {
  const { texts, control } = fieldParts(props)
  return <Field {...texts}>{(given) => <input type="text" {...control} {...given} />}</Field>
}
