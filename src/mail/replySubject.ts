/**
 * Prefixes once: re: Lunch stays, Lunch becomes Re: Lunch.
 */
export function replySubject(subject: string) {
  return /^re:/i.test(subject) ? subject : `Re: ${subject}`
}
