import type { RunMode } from '../../shared/records/runProfiles.ts'
import type { RunRequest } from '../../shared/records/runRequests.ts'
import { isBrowserTool } from '../browser/browserTools.ts'

const toolFreeModes: readonly RunMode[] = [
  'communication-preview',
  'import-review',
  'health-adjudication',
  'library-analysis',
  'obligation-intent',
]
const sourceModes: readonly RunMode[] = ['email-triage', 'calendar-refresh', 'email-draft-save']
const linkedInModes: readonly RunMode[] = ['linkedin-review', 'linkedin-content-review']

export type RunTraits = ReturnType<typeof runTraits>

/** What a run may do, as its request decides it once for the options, the hooks and the events. */
export function runTraits(request: RunRequest) {
  const mode = request.mode ?? 'interactive'
  const capabilities = request.requiredCapabilities ?? []
  const toolFree = toolFreeModes.includes(mode) || request.routineExecution?.toolFree === true
  const discoveryEnabled = !toolFree && request.connectorDiscoveryEnabled !== false
  const allowedConnectorTools: ReadonlySet<string> = new Set(
    toolFree ? [] : request.allowedConnectorTools,
  )
  const linkedInMode = linkedInModes.includes(mode)
  const sourceMode = sourceModes.includes(mode)
  return {
    mode,
    /** The model gets no tools, so nothing is there to judge either. */
    toolFree,
    /** The model may look for connector tools with `ToolSearch`. */
    discoveryEnabled,
    allowedConnectorTools,
    linkedInMode,
    /** Reads or writes mail or calendar, with the tools selected for it and no others. */
    sourceMode,
    /** The model gets Tavrin's own tools. */
    productToolsOffered:
      !toolFree && (mode === 'interactive' || mode === 'routine' || linkedInMode),
    webResearchAllowed:
      !toolFree &&
      (mode === 'interactive' ||
        (mode === 'daily-briefing' && capabilities.includes('email.search'))),
    browserResearch:
      (mode === 'interactive' || mode === 'daily-briefing' || linkedInMode) &&
      [...allowedConnectorTools].some(isBrowserTool),
    fullBrowserControl:
      mode === 'interactive' && allowedConnectorTools.has('mcp__claude-in-chrome__*'),
    /** A run that ends without having read from a connector has failed. */
    discoveryRequired:
      discoveryEnabled &&
      (mode === 'account-identity' ||
        mode === 'calendar-refresh' ||
        mode === 'email-triage' ||
        (mode === 'daily-briefing' &&
          !['research', 'repair'].includes(request.briefingExecution?.stage ?? '') &&
          (capabilities.includes('calendar.search') || capabilities.includes('email.search')))),
  }
}
