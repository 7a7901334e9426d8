import { ProductError } from '../../shared/errors/ProductError.ts'

/** What one provider's account gives must never reach the other provider. */
export function assertSameProvider(providerId: string | undefined, expected: string) {
  if (providerId === expected) return
  throw new ProductError(
    'policy-blocked',
    'This connection belongs to another AI provider. Use a connection for the selected provider, or explicitly change the AI provider for this work.',
  )
}
