/*
 * Sorts an unknown error into one of four outcomes by two sources: the agent's codexErrorInfo and
 * the provider's JSON answer, if the message holds one. The checks run in a fixed order and the
 * first match wins; whatever matches none becomes a general provider failure. Input of an
 * unexpected shape is treated as empty.
 */
import { asMap } from '../../shared/asMap.ts'
import type { SourceFailure, SourceProviderCode } from '../../shared/errors/sourceFailure.ts'

/** How a turn that ended badly is told to the user, to the caller and to the log. */
export function mapCodexError(error: unknown) {
  const { message, codexErrorInfo } = asMap(error) ?? {}
  const answer = parseProviderAnswer(message)
  const providerCode = providerCodeOf(answer)
  const isRefused = answer.status === 400
  // Comes first because a provider code outweighs what the agent says: invalid_json_schema
  // together with codexErrorInfo 'unauthorized' is still an invalid request.
  if (codexErrorInfo === 'badRequest' || providerCode || isRefused) {
    return outcome('invalid-request', 'invalid-request', {
      ...(isRefused && { httpStatus: 400 }),
      ...(providerCode && { providerCode }),
    })
  }
  if (codexErrorInfo === 'unauthorized' || answer.status === 401) {
    return outcome('authentication', 'authentication')
  }
  if (codexErrorInfo === 'usageLimitExceeded' || answer.status === 429) {
    return outcome('usage-exhausted', 'rate-limit')
  }
  return outcome('provider', 'unknown')
}

const messages = {
  'invalid-request':
    "ChatGPT rejected Tavrin's request. Check for an app update or report this problem before trying again.",
  authentication: 'ChatGPT requires sign-in before continuing.',
  'usage-exhausted': "ChatGPT's usage allowance is temporarily unavailable.",
  provider:
    'ChatGPT stopped before this work finished. Check the connection and usage, then try again.',
}

function outcome(
  code: keyof typeof messages,
  failureCode: SourceFailure['code'],
  facts: Partial<SourceFailure> = {},
) {
  const failure: SourceFailure = { stage: 'runtime', code: failureCode, count: 1, ...facts }
  return { code, message: messages[code], failure }
}

/** The provider's own answer comes as a text within the agent's message. */
function parseProviderAnswer(message: unknown) {
  // A longer text isn't parsed; then codexErrorInfo alone decides.
  if (typeof message !== 'string' || message.length > 16_000) return {}
  try {
    return asMap(JSON.parse(message)) ?? {}
  } catch {
    return {}
  }
}

/**
 * An answer without a status counts as 400 here, but not in isRefused: an invalid_request_error
 * without one gives the provider code and no httpStatus. invalid_json_schema counts with any
 * status.
 */
function providerCodeOf({
  status = 400,
  error,
}: Record<string, unknown>): SourceProviderCode | null {
  const { code, type } = asMap(error) ?? {}
  if (code === 'invalid_json_schema') return code
  const isInvalid = code === 'invalid_request_error' || type === 'invalid_request_error'
  return isInvalid && status === 400 ? 'invalid_request_error' : null
}
