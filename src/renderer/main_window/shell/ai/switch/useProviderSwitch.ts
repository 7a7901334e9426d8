/*
 * Asks whether a new AI should hold for all work in a workspace, and carries out the switch.
 * Screens come in through `context`: `request` asks right away, `requestSave` only when more than
 * a plain save would change. Both store a question for the dialog, which ends in `onlyThis`,
 * `switchAll` or `close`. A question carries the workspace it was asked in and is handed out only
 * while that workspace is open.
 */
import { use, useMemo, useState } from 'react'
import type {
  AiProfileSelection,
  AiProviderSwitchResult,
} from '../../../../../shared/records/aiProfiles.ts'
import { defaultRunProfile } from '../../../../../shared/records/runProfiles.ts'
import { BridgeClient } from '../../client/BridgeClient.ts'
import { decodeBridgeError } from '../../client/bridgeErrors.ts'
import { useAppStore } from '../../state/AppStore.ts'
import { useAction } from '../../state/useAction.ts'
import { RuntimeConnectionContext } from '../connection/RuntimeConnectionContext.ts'
import { selectionOf } from '../profileUpdate.ts'
import { describeSelection } from './describeSelection.ts'

/** The question whether all work should change. */
interface SwitchQuestion {
  /**
   * Fixed when the question is asked; `switchAll` sends this one and doesn't look up the open
   * workspace again.
   */
  workspaceId: string
  profile: AiProfileSelection
  /** The new default AI in words; null when only the provider was chosen. */
  summary: string | null
  /** Does what the user had asked for in the first place, and nothing more. */
  onlyThis: () => void
}

/** These say what the user has to do first; after any other failure a part may have been saved. */
const refusals = ['validation-failed', 'runtime-unavailable', 'conflict']

const openWorkspaceId = () => useAppStore.getState().manifest?.workspaceId ?? null

export function useProviderSwitch() {
  const { check, changed } = use(RuntimeConnectionContext)
  const workspaceId = useAppStore(({ manifest }) => manifest?.workspaceId)
  const [question, setQuestion] = useState<SwitchQuestion | null>(null)
  const [needsRetry, setNeedsRetry] = useState(false)
  const { run, running, failure, setFailure } = useAction()

  // Stays the same object while the question changes, so opening or closing the dialog doesn't
  // redraw every reader of the context.
  const context = useMemo(() => {
    const ask = (asked: SwitchQuestion) => {
      // Clears what an earlier question left behind; otherwise the new dialog would open with an
      // old failure and "Retry switch".
      setFailure(null)
      setNeedsRetry(false)
      setQuestion(asked)
    }
    return {
      request(providerId: string, apply: () => void) {
        const workspaceId = openWorkspaceId()
        // Without an open workspace there is no work to switch, so the change is made without a
        // question.
        if (!workspaceId) return apply()
        const profile = selectionOf(defaultRunProfile(providerId))
        ask({ workspaceId, profile, summary: null, onlyThis: apply })
      },
      async requestSave(profile: AiProfileSelection, overridesDiffer: boolean, save: () => void) {
        const workspaceId = openWorkspaceId()
        if (!workspaceId) return false
        const preview = BridgeClient.previewWorkspaceAiSwitch(workspaceId, profile)
        // Conversations that can't be read now must not keep the user from another default.
        const { conversationCount } = await preview.catch(() => ({ conversationCount: 0 }))
        // Either reason is enough. With no differing overrides and 3 conversations the user is
        // asked; with 0 conversations the answer is false and the caller saves plainly.
        const changesMore = overridesDiffer || conversationCount > 0
        const summary = changesMore ? await describeSelection(profile) : ''
        // The workspace may have changed during the waits above. The check comes before `return
        // false` too, because on that answer the caller would go on to save a draft made for the
        // earlier workspace.
        if (openWorkspaceId() !== workspaceId) throw new Error('Workspace changed')
        if (!changesMore) return false
        ask({ workspaceId, profile, summary, onlyThis: save })
        return true
      },
    }
  }, [setFailure])

  const switchAll = ({ workspaceId, profile }: SwitchQuestion) =>
    run('switch', async () => {
      // Nothing has been sent yet, so the question stays open and `needsRetry` stays as it was.
      if (!(await check(profile.providerId))) {
        setFailure('Connect this AI provider, then try applying these settings again.')
        return
      }
      try {
        const result = await BridgeClient.switchWorkspaceProvider(workspaceId, profile)
        // Told after a partial result as well, since the default has changed by then even if
        // routines or conversations are left.
        changed(profile.providerId)
        const left = describeRest(result)
        setNeedsRetry(left !== null)
        if (left) setFailure(left)
        else setQuestion(null)
      } catch (error) {
        const { code, message } = decodeBridgeError(error)
        // An error without a code isn't in the list, so it is treated as one that may have saved a
        // part, and the user is offered a retry.
        const isRefused = refusals.includes(code ?? '')
        setNeedsRetry(!isRefused)
        setFailure(
          isRefused
            ? message
            : 'The switch could not finish. Retry to finish; any saved changes are kept.',
        )
      }
    })

  return {
    context,
    question: question?.workspaceId === workspaceId ? question : null,
    isRunning: running !== null,
    failure,
    needsRetry,
    switchAll,
    close: () => setQuestion(null),
  }
}

function describeRest({ failedRoutineIds, failedConversationCount }: AiProviderSwitchResult) {
  // Null stands for a complete switch and closes the question. Failures of 2 routines and 3
  // conversations add up to 5 and give the text below.
  if (failedRoutineIds.length + failedConversationCount === 0) return null
  return `The default changed, but ${failedRoutineIds.length} routine settings and ${failedConversationCount} conversation settings could not be saved. Retry to finish; saved changes are kept.`
}
