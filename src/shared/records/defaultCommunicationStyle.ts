import type { CommunicationStyle } from './communication.ts'

/** In a file of its own, for the window's page then loads no schemas for it. */
export const defaultCommunicationStyle: Readonly<CommunicationStyle> = {
  style: 'direct',
  length: 'balanced',
  tone: 'warm',
  challenge: 'balanced',
  custom: '',
}
