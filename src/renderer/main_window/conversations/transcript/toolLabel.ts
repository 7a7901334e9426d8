/*
 * Makes a readable label from a raw tool name: the server prefix and the underscores go first,
 * then a table of fixed wordings is asked, then the name itself is put in title case.
 */
import { titleCaseSlug } from '../../shell/helpers/titleCaseSlug.ts'

/**
 * Keys must be written as the name looks after that clean-up, with spaces and without a prefix:
 * "mcp__tav__memory_search" is found as "memory search".
 */
const labels: Record<string, string> = {
  'memory search': 'Search memory',
  'memory read': 'Read memory',
  'memory related': 'Trace related memory',
  'memory create': 'Create memory',
  'memory patch': 'Update memory',
  'memory append': 'Append to memory',
  'memory move': 'Move memory',
  'memory trash': 'Move memory to trash',
  'memory restore': 'Restore memory',
  'memory undo': 'Undo memory change',
  'memory validate': 'Check memory',
  'library search': 'Search documents',
  'library read': 'Read document',
  'library show': 'Open document',
  'obligation today list': 'List today’s tasks',
  'obligation ledger search': 'Search tasks',
  'obligation create': 'Create task',
  'obligation edit': 'Edit task',
  'obligation reschedule': 'Reschedule task',
  'obligation complete': 'Complete task',
  'obligation reopen': 'Reopen task',
  'obligation dismiss': 'Dismiss task',
  'policy hook': 'Policy check',
}

/** A tool's name for the user, without that of its server. */
export function toolLabel(toolName: string) {
  const name = toolName
    .replace(/^mcp__(?:tav|[^_]+)__/, '')
    .replaceAll('_', ' ')
    .trim()
  // Checking for an own entry keeps a tool called "constructor" from getting an inherited function
  // as its label. An empty name falls through to "Tool".
  return (Object.hasOwn(labels, name) && labels[name]) || titleCaseSlug(name) || 'Tool'
}
