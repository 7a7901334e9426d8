/** What the user calls the sources that are read in a process of their own, in the order of lists. */
export const importSourceNames = {
  'tav-export': 'Tavrin',
  codex: 'Codex sessions',
  'chatgpt-export': 'ChatGPT export',
  'claude-desktop': 'Claude Cowork',
  'claude-code': 'Claude Code',
} as const
