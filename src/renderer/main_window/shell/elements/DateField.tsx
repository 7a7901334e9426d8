/*
 * Parts the label's texts from the props for the date input, and puts that input inside a `Field`.
 */
import { DateInput, type DateInputProps } from './DateInput.tsx'
import { Field, type FieldTexts, fieldParts } from './Field.tsx'

/** A date with its label. */
export function DateField(props: FieldTexts & DateInputProps) {
  const { texts, control } = fieldParts(props)
  // What `Field` gives comes last, so its `id` matches the label.
  return <Field {...texts}>{(given) => <DateInput {...control} {...given} />}</Field>
}
