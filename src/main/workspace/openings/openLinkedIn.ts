/*
 * Sets up two LinkedIn services, one for messages and one for posts, each with its own store and
 * reader and each run by its own routine. They share the selected account, the clock, the browser
 * access and one budget for what is read. Account selection is kept in the messages store, and
 * changing it concerns both services. The 'sources' and 'policy' parts must be obtainable, since
 * browser tools and read limits come from them.
 */
import { SharedEvidence } from '../../../health/reviews/SharedEvidence.ts'
import type { BrowserNeeds } from '../../../linkedin/browser/LinkedInReader.ts'
import { LinkedInAccountSelection } from '../../../linkedin/LinkedInAccountSelection.ts'
import { LinkedInMemory } from '../../../linkedin/LinkedInMemory.ts'
import { linkedInRoutineIds } from '../../../linkedin/LinkedInRoutineId.ts'
import { LinkedInBrowserReader } from '../../../linkedin/messages/LinkedInBrowserReader.ts'
import { LinkedInMessagesService } from '../../../linkedin/messages/LinkedInMessagesService.ts'
import { LinkedInMessagesStore } from '../../../linkedin/messages/LinkedInMessagesStore.ts'
import { linkedInMessagesCheck } from '../../../linkedin/messages/linkedInMessagesCheck.ts'
import { ContentPulseReader } from '../../../linkedin/posts/ContentPulseReader.ts'
import { ContentPulseService } from '../../../linkedin/posts/ContentPulseService.ts'
import { ContentPulseStore } from '../../../linkedin/posts/ContentPulseStore.ts'
import { contentPulseCheck } from '../../../linkedin/posts/contentPulseCheck.ts'
import { isLinkedInReadTool } from '../../../runtime/policy/linkedInReads.ts'
import { stopLinkedInWork } from '../linkedInWork.ts'
import type { WorkspaceOpening } from '../WorkspaceOpening.ts'

export interface WorkspaceLinkedIn {
  /** Whose account both read. */
  accounts: LinkedInAccountSelection
  messages: LinkedInMessagesService
  posts: ContentPulseService
}

/** Messages and posts on LinkedIn. Without it neither is read. */
export async function openLinkedIn(opening: WorkspaceOpening): Promise<WorkspaceLinkedIn> {
  const { folder, signal, application, routineWork } = opening
  const { desktop, sendToWindow, writes, shell } = application
  const { clock } = desktop
  // Each service tells the window through its own channel, and neither does so once the workspace
  // has ended.
  const messagesChanged = () => {
    if (!signal.aborted) sendToWindow('linkedin.changed', {})
  }
  const postsChanged = () => {
    if (!signal.aborted) sendToWindow('linkedin.content.changed', {})
  }
  const memory = new LinkedInMemory(application.memory)
  const place = { workspacePath: folder, writes }
  const messagesStore = new LinkedInMessagesStore(place)
  const postsStore = new ContentPulseStore(place)
  const accounts = new LinkedInAccountSelection({
    store: messagesStore,
    // Work under way still reads as the former account, so the selection is given a way to stop
    // the routines of both services.
    stopWork: () => stopLinkedInWork(opening, linkedInRoutineIds),
    // Both lists depend on the account, so both views have to read anew.
    changed() {
      messagesChanged()
      postsChanged()
    },
  })
  const browser = browserOf(opening)
  const shared = { clock, accounts, timezone: () => shell.workspace.timezone() }
  // Called once and given to both services. A second call would give each a budget of its own, and
  // a turn could read more than its limit.
  const openReads = openReadBudgets(opening)
  const messages = new LinkedInMessagesService({
    ...shared,
    openReads,
    store: messagesStore,
    reader: new LinkedInBrowserReader(browser),
    // Messages get context from memory for their evidence, whereas posts ask it for preferences.
    context: (evidence) => memory.contextOf(evidence),
    changed: messagesChanged,
  })
  const posts = new ContentPulseService({
    ...shared,
    openReads,
    store: postsStore,
    reader: new ContentPulseReader(browser),
    preferences: () => memory.preferences(),
    changed: postsChanged,
  })
  opening.onEnd(
    routineWork.register('linkedin-messages', {
      handler: messages,
      check: linkedInMessagesCheck(messagesStore),
    }),
  )
  opening.onEnd(
    routineWork.register('linkedin-content-pulse', {
      handler: posts,
      check: contentPulseCheck({ messages: messagesStore, posts: postsStore }),
    }),
  )
  return { accounts, messages, posts }
}

function browserOf(opening: WorkspaceOpening): BrowserNeeds {
  const { access } = opening.require('sources')
  return {
    registry: opening.application.runtime.registry,
    workspaceId: opening.manifest.workspaceId,
    workspacePath: opening.folder,
    async browserTools(providerId) {
      const tools = await access.browserResearchTools(providerId)
      // Tool names carry prefixes parted by '__', and the check wants the last part: 'a__b__read'
      // is tested as 'read'. A name without '__' is tested whole, as split gives at least one
      // part, which is why the `!` holds. The full name is what is returned.
      return tools.filter((name) => isLinkedInReadTool(name.split('__').at(-1)!))
    },
  }
}

/** The runs of a turn share one limit of what they read. */
function openReadBudgets(opening: WorkspaceOpening) {
  const { governor, authority } = opening.require('policy')
  const evidence = new SharedEvidence(() => authority.readPolicy())
  // The governor reports reads to the shared evidence, which is how reads by different runs come
  // to count together. The registration ends with the workspace.
  opening.onEnd(governor.watchReads(evidence))
  return (options: Parameters<SharedEvidence['open']>[0]) => evidence.open(options)
}
