import { chromeTools } from '../browser/chromeTools.ts'
import type { World } from '../World.ts'
import { claudeCalendar } from './claudeCalendar.ts'
import { claudeGmail } from './claudeGmail.ts'
import { claudeMicrosoft } from './claudeMicrosoft.ts'
import { claudeDrive } from './drive.ts'
import type { SourceTool } from './SourceTool.ts'

const connectors = {
  Gmail: claudeGmail,
  'Google Calendar': claudeCalendar,
  'Google Drive': claudeDrive,
  'Microsoft 365': claudeMicrosoft,
}

/** Those that the user has set up with the provider, with what the agent says of each. */
export function claudeConnectors(world: World): Record<string, string> {
  const services = [...world.read('mail'), ...world.read('calendar')].map(({ service }) => service)
  const isThere: Record<string, boolean> = {
    Gmail: services.includes('gmail'),
    'Google Calendar': services.includes('google'),
    'Google Drive': world.read('files').length > 0,
    'Microsoft 365': services.includes('outlook'),
  }
  const names = Object.keys(isThere).filter((name) => isThere[name])
  const states = Object.fromEntries(names.map((name) => [name, '✓ Connected']))
  return { ...states, ...world.read('claude').connectors }
}

/** The tools of the browser and of all connectors that answer, by the names under which the model calls them. */
export function claudeSourceTools(world: World) {
  const { hasRareTools } = world.read('claude')
  const states = claudeConnectors(world)
  const browser = world.read('browser').isConnected ? Object.entries(chromeTools) : []
  return new Map<string, SourceTool>([
    ...browser.map(([tool, its]) => [`mcp__claude-in-chrome__${tool}`, its] as const),
    ...Object.entries(connectors)
      .filter(([name]) => states[name]?.includes('✓'))
      .flatMap(([name, tools]) =>
        Object.entries(tools)
          .filter(([, { isRare }]) => hasRareTools || !isRare)
          .map(
            ([tool, its]) => [`mcp__claude_ai_${name.replaceAll(' ', '_')}__${tool}`, its] as const,
          ),
      ),
  ])
}
