/*
 * Builds the window's paths to the LinkedIn settings and to a routine's work page, with the target
 * in the query string.
 */
import { AppRoutes } from '../../shell/state/AppRoutes.ts'

type Routine = 'linkedin-messages' | 'linkedin-content-pulse'

export const messagesSettingsPath = `${AppRoutes.settings}?section=linkedin`
export const postsSettingsPath = `${AppRoutes.settings}?section=linkedin-content-pulse`
/**
 * For 'linkedin-messages' the query is ?tab=history&routine=linkedin-messages; schedulePath names
 * no tab.
 */
export const historyPath = (routine: Routine) => `${AppRoutes.work}?tab=history&routine=${routine}`
export const schedulePath = (routine: Routine) => `${AppRoutes.work}?routine=${routine}`

/** What LinkedIn says about programs that read its pages. */
export const linkedInPolicyUrl =
  'https://www.linkedin.com/help/linkedin/answer/a1340567/automated-activity-on-linkedin?lang=en'
