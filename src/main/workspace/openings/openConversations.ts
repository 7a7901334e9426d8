export type WorkspaceConversations = object

/** Conversations, their attachments and what they delivered. Without it nothing can be asked. */
export async function openConversations(): Promise<WorkspaceConversations> {
  return {}
}
