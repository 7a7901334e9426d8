import { sha256Hex } from '../sha256Hex.ts'

/** Stands for whichever account of this family an AI provider is connected to. */
export function providerScopeAccountId(providerId: string, family: string) {
  return `account-${sha256Hex([providerId, family, 'active-provider-scope'].join('\0')).slice(0, 32)}`
}
