/** What the user reads of an account that could not be refreshed. */
export const calendarIssues = {
  incomplete: 'Some calendar events could not be refreshed. Retry refresh.',
  blocked: 'Calendar read access was blocked. Review account access and standing authority.',
  failed: 'Calendar could not refresh. Check the account in Settings or try again.',
}

/** Single entries that can't be read say nothing against all the others. */
export function isWholeAccountIssue(issue: string | null) {
  return issue !== null && issue !== calendarIssues.incomplete
}
