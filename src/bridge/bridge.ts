import { invoke } from './invoke.ts'
import { registerConversationFiles } from './registerConversationFiles.ts'
import { subscriptions } from './subscriptions.ts'

const tav = { invoke, registerConversationFiles, ...subscriptions }

declare global {
  interface Window {
    /** All that the page can ask of the application. */
    readonly tav: typeof tav
  }
}

globalThis.pageMessaging.publish('tav', tav)
