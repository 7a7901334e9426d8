/** Where a conversation can be. */
export const scopes = [
  { value: 'active', label: 'Active' },
  { value: 'archived', label: 'Archive' },
  { value: 'trash', label: 'Trash' },
] as const
