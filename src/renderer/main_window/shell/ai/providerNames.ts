/*
 * Looks up providers by id; an id that isn't listed serves as its own name.
 */
import { AiProviders } from '../../../../shared/records/aiProviders.ts'

export const findProvider = (providerId: string) => AiProviders.find(({ id }) => id === providerId)

export const providerDisplayName = (providerId: string) =>
  findProvider(providerId)?.name ?? providerId
