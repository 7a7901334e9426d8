import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

/** Makes the agents' browser plugin known to a user's Codex home, as the ChatGPT application does. */
export function installPlugin(agentsFolder: string, codexHome: string) {
  const folder = join(codexHome, 'plugins/cache/openai-bundled/unified-computer-use/1.0.0')
  const program = join(agentsFolder, 'cua-repl.mjs')
  const server = {
    command: process.execPath,
    args: [program],
    enabled: true,
    env: { CUA_REPL_NODE_REPL_PATH: program },
  }
  mkdirSync(folder, { recursive: true })
  writeFileSync(join(folder, '.mcp.json'), JSON.stringify({ mcpServers: { cua_repl: server } }))
  const section = '[plugins."unified-computer-use@openai-bundled"]\nenabled = true\n'
  writeFileSync(join(codexHome, 'config.toml'), section)
}
