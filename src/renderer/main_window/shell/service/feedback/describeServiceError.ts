/*
 * Turns a failed request into a text for the user, by way of a code found in the error's message.
 */
import {
  type ServiceErrorCode,
  serviceErrorCodeSchema,
} from '../../../../../shared/errors/ServiceError.ts'

/**
 * The Record type demands a text for each code, so a new code does not compile without one.
 */
const serviceErrorMessages: Record<ServiceErrorCode, string> = {
  throttled: 'Too many attempts. Wait a few minutes before trying again.',
  'service-unavailable':
    'The account service could not be reached. Check your connection and try again.',
  'invalid-request': 'Check the information and try again.',
  conflict: 'Send or empty the report you are writing before you take back another one.',
  'not-found': 'This request is no longer available. Start again.',
}

/** Which refusal of the maker's service a failed request tells of; any other failure is an outage. */
export function serviceErrorCode(error: unknown): ServiceErrorCode {
  const message = error instanceof Error ? error.message : ''
  // Finds the field anywhere in the message: 'Request failed: {"code":"conflict"}' gives
  // "conflict". Without a match the code is undefined, which the schema refuses.
  const [, code] = /"code"\s*:\s*"([^"]*)"/.exec(message) ?? []
  return serviceErrorCodeSchema.safeParse(code).data ?? 'service-unavailable'
}

export const describeServiceError = (error: unknown) =>
  serviceErrorMessages[serviceErrorCode(error)]
