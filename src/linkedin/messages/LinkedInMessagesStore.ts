/*
 * Keeps the conversation state in a state file and finds one account's review in it by profile
 * URL.
 */
import { ProductError } from '../../shared/errors/ProductError.ts'
import {
  defaultLinkedInMessagesState,
  type LinkedInMessagesState,
  linkedInMessagesStateSchema,
} from '../../shared/records/linkedIn.ts'
import { StateFile, type StatePlace } from '../StateFile.ts'

/** The conversations, and the selected account. */
export class LinkedInMessagesStore extends StateFile<typeof linkedInMessagesStateSchema> {
  constructor(place: StatePlace) {
    super(place, 'linkedin-messages', linkedInMessagesStateSchema, defaultLinkedInMessagesState)
  }
}

/**
 * Gives back the object inside the state passed in, so changes made within a store update land
 * there. An unknown URL throws rather than returning undefined.
 */
export function requireAccountReview({ accounts }: LinkedInMessagesState, profileUrl: string) {
  const review = accounts.find(({ account }) => account.profileUrl === profileUrl)
  if (review) return review
  throw new ProductError('conflict', 'Select the LinkedIn account again.')
}
