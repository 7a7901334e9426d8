/*
 * Offers the three orders of the mail list in a picker and passes the choice on; it keeps no
 * state, so the shown value follows the order that the parent hands in.
 */
import type { TriageOrder } from '../../../../shared/mail/sortEmailTriageItems.ts'
import { Picker, type PickerOption } from '../../shell/elements/Picker.tsx'

interface Props {
  order: TriageOrder
  onChange: (order: TriageOrder) => void
  className?: string
}

const options: PickerOption<TriageOrder>[] = [
  { value: 'priority', label: 'AI priority' },
  { value: 'newest', label: 'Newest first' },
  { value: 'oldest', label: 'Oldest first' },
]

export function EmailSortControl({ order, onChange, className }: Props) {
  return (
    <Picker
      label="Sort email"
      hiddenLabel
      options={options}
      value={order}
      onChange={onChange}
      className={className}
    />
  )
}
