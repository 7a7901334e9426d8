/**
 * What runs may do in the user's browser once the user allows research there. Clicks and scripts are
 * among it: without them many pages show nothing.
 */
export const claudeBrowserTools = [
  'list_connected_browsers',
  'select_browser',
  'switch_browser',
  'tabs_context_mcp',
  'tabs_create_mcp',
  'tabs_close_mcp',
  'browser_batch',
  'computer',
  'find',
  'form_input',
  'get_page_text',
  'javascript_tool',
  'navigate',
  'read_console_messages',
  'read_network_requests',
  'read_page',
  'resize_window',
]

/** The same, as runs call them. */
export const claudeBrowserToolNames = claudeBrowserTools.map(
  (name) => `mcp__claude-in-chrome__${name}`,
)

export const codexBrowserTools = [
  'list_tabs',
  'read_page',
  'open_tab',
  'navigate',
  'interact',
  'keep_tab',
]
