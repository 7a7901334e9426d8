export type WorkspaceMail = object

/** The triage of e-mail. Without it no mail is read. */
export async function openMail(): Promise<WorkspaceMail> {
  return {}
}
