export type WorkspaceCalendar = object

/** The coming meetings. Without it none are shown. */
export async function openCalendar(): Promise<WorkspaceCalendar> {
  return {}
}
