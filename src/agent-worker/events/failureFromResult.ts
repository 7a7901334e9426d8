/*
 * Turns the agent's final result into a failure with a code and a message for the user, or into
 * null for a success. Known limits are looked up by subtype first, then successes are settled, and
 * what remains is classified by its error texts and status.
 */
import { asMap } from '../../shared/asMap.ts'
import { classifyFailure } from '../../shared/errors/classifyFailure.ts'
import type { SourceFailureCode } from '../../shared/errors/sourceFailure.ts'

/**
 * The keys are `unknown` so that an unchecked `subtype` can be looked up as it is.
 */
const limits = new Map<unknown, [code: string, message: string]>([
  [
    'error_max_structured_output_retries',
    [
      'structured-output-retries-exhausted',
      'Claude could not produce the required result format after retrying.',
    ],
  ],
  ['error_max_turns', ['budget-reached', "Claude reached the run's turn limit before finishing."]],
  [
    'error_max_budget_usd',
    ['budget-reached', "Claude reached the run's cost limit before finishing."],
  ],
])

/**
 * Codes without an entry here end as `provider` in `failureFromResult`.
 */
const causes: Partial<Record<SourceFailureCode, [code: string, message: string]>> = {
  authentication: ['authentication', 'Claude requires sign-in before continuing.'],
  permission: ['permission-denied', 'Claude denied access to this request.'],
  'rate-limit': ['usage-exhausted', "Claude's usage allowance is temporarily unavailable."],
  timeout: ['timeout', 'Claude timed out before finishing.'],
  unavailable: ['network', 'Claude is temporarily unavailable. Try again later.'],
  'invalid-request': ['invalid-request', 'Claude could not accept this request.'],
}

/** Why the agent's final result is no success; null when it is one. */
export function failureFromResult(result: unknown, structuredOutputRequested: boolean) {
  const { subtype, is_error: isError, structured_output: output, ...rest } = asMap(result) ?? {}
  const limit = limits.get(subtype)
  if (limit) return failure(limit)

  if (subtype === 'success' && isError !== true) {
    // The loose comparison counts null as missing, just like undefined, while an empty object is a
    // result.
    if (!structuredOutputRequested || output != null) return null
    return failure([
      'structured-output-missing',
      'Claude finished without returning the required structured result.',
    ])
  }

  // The answer's own text counts only when the result is marked as an error, as a good answer may
  // well speak of errors. Entries that are no strings are dropped: `['Overloaded', 5]` leaves
  // `Overloaded`.
  const said = [
    ...(Array.isArray(rest.errors) ? rest.errors : []),
    isError === true ? rest.result : undefined,
  ].filter((text) => typeof text === 'string')
  const status = typeof rest.api_error_status === 'number' ? rest.api_error_status : undefined
  const { code } = classifyFailure({ message: said.join(' '), status }, 'runtime')
  return failure(causes[code] ?? ['provider', 'Claude stopped before the run finished.'])
}

function failure([code, message]: [code: string, message: string]) {
  return { code, message, recoverable: true }
}
