import type { ComponentProps } from 'react'
import { Field, type FieldTexts, fieldParts } from './Field.tsx'

/** Several lines of text with their label. */
export function TextArea(props: FieldTexts & ComponentProps<'textarea'>) {
  const { texts, control } = fieldParts(props)
  return <Field {...texts}>{(given) => <textarea rows={3} {...control} {...given} />}</Field>
}
