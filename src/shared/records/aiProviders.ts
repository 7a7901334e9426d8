/** The AI runtime providers, each with the connection and the runtime through which it works. */
export const AiProviders = [
  {
    id: 'anthropic',
    connectionId: 'anthropic-claude',
    name: 'Claude',
    runtimeName: 'Claude Code',
    installTarget: 'anthropic-install',
  },
  {
    id: 'openai',
    connectionId: 'openai-codex',
    name: 'ChatGPT',
    runtimeName: 'Codex',
    installTarget: 'openai-install',
  },
] as const

export function findProvider(providerId: string) {
  return AiProviders.find(({ id }) => id === providerId)
}

export function providerDisplayName(providerId: string) {
  return findProvider(providerId)?.name ?? providerId
}
