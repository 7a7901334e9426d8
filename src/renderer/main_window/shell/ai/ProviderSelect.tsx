import { use } from 'react'
import { AiProviders } from '../../../../shared/records/aiProviders.ts'
import { Picker } from '../elements/Picker.tsx'
import { RuntimeConnectionContext } from './connection/RuntimeConnectionContext.ts'
import { ProviderSwitchContext } from './switch/ProviderSwitchContext.ts'

interface Props {
  value: string
  label?: string
  disabled?: boolean
  /** Helps at once when the chosen provider can't be used. */
  checkConnection?: boolean
  /** Asks whether all other work should change, too. */
  offerSwitchAll?: boolean
  onChange: (providerId: string) => void
}

const options = AiProviders.map(({ id, name }) => ({ value: id as string, label: name }))

/** The one choice between the AI providers. */
export function ProviderSelect({
  value,
  label = 'AI provider',
  disabled = false,
  checkConnection = true,
  offerSwitchAll = true,
  onChange,
}: Props) {
  const { check } = use(RuntimeConnectionContext)
  const { request } = use(ProviderSwitchContext)
  const choose = (providerId: string) => {
    if (providerId === value) return
    const apply = () => {
      onChange(providerId)
      if (checkConnection) void check(providerId)
    }
    if (offerSwitchAll) request(providerId, apply)
    else apply()
  }
  return (
    <Picker label={label} options={options} value={value} disabled={disabled} onChange={choose} />
  )
}
