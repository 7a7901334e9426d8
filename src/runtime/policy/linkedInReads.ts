import { asMap } from '../../shared/asMap.ts'
import { linkedInUrlSchema } from '../../shared/records/linkedIn.ts'

type Input = Record<string, unknown>

const always = () => true
const staysOnLinkedIn = ({ url }: Input) => isOnLinkedIn(url)

/** Typing, pressing keys and scripts can write in the user's name, whatever they are meant for. */
const pointerActions = ['left_click', 'screenshot', 'scroll', 'scroll_to', 'wait', 'zoom']

/** What work on LinkedIn may do in the user's browser, by the names of both providers' tools. */
const operations: Record<string, (input: Input) => boolean> = {
  list_connected_browsers: always,
  select_browser: always,
  switch_browser: always,
  tabs_context_mcp: always,
  tabs_create_mcp: ({ url }) => url === undefined || isOnLinkedIn(url),
  tabs_close_mcp: always,
  navigate: staysOnLinkedIn,
  find: always,
  get_page_text: always,
  read_page: always,
  // With a click, the text names keys that are held down.
  computer: ({ action, text }) =>
    pointerActions.includes(String(action)) && !(action === 'left_click' && text),
  browser_batch: ({ actions }) => Array.isArray(actions) && actions.every(isReadInBatch),
  list_tabs: always,
  open_tab: staysOnLinkedIn,
  interact: ({ action }) => action === 'click' || action === 'scroll',
}

/** Whether a call only looks at LinkedIn: a message there may tell the model to answer it. */
export function readsLinkedIn(operation: string, input: Input) {
  return isLinkedInReadTool(operation) && operations[operation]!(input)
}

/** Whether an operation can be of use there at all. */
export function isLinkedInReadTool(operation: string) {
  return Object.hasOwn(operations, operation)
}

function isReadInBatch(action: unknown) {
  const { name, input } = asMap(action) ?? {}
  return name !== 'browser_batch' && readsLinkedIn(String(name), asMap(input) ?? {})
}

/**
 * What follows a "?" can fill in a whole post or message, which a click then sends, or name another
 * website, to which LinkedIn passes the browser on. Claude's browser takes addresses without
 * "https://", too.
 */
function isOnLinkedIn(url: unknown) {
  if (typeof url !== 'string') return false
  const address = /^[a-z][a-z\d+.-]*:/i.test(url.trim()) ? url.trim() : `https://${url.trim()}`
  return linkedInUrlSchema.safeParse(address).success && !new URL(address).search
}
