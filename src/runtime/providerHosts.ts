/** Where the user signs in to each provider. A sign-in page on any other host is never opened. */
const signInHosts = {
  anthropic: ['claude.ai', 'claude.com', 'console.anthropic.com', 'platform.claude.com'],
  openai: ['auth.openai.com', 'chatgpt.com'],
}

/** How Claude's agent names the web account, in its sign-in status and in its list of connectors. */
export const claudeWebHost = 'claude.ai'

/** Whether an address leads to the provider's own sign-in host, and over a safe connection. */
export function isOnSignInHost(providerId: keyof typeof signInHosts, address: string) {
  if (!URL.canParse(address)) return false
  const { protocol, host, username, password } = new URL(address)
  return protocol === 'https:' && !username && !password && signInHosts[providerId].includes(host)
}
