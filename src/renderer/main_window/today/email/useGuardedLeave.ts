import { type RefObject, useRef, useState } from 'react'
import { describeBridgeError } from '../../shell/client/bridgeErrors.ts'
import { unknownEmailFailure } from './emailTexts.ts'
import type { ReplyEditor } from './ReplyEditor.ts'

/** Whoever wants to close doesn't wait longer for a save. */
const patience = 5000

/** Saves the open reply before the user goes elsewhere; of several ways, the last one counts. */
export function useGuardedLeave(editor: RefObject<ReplyEditor | null>, onClose: () => void) {
  const latest = useRef(0)
  const [failure, setFailure] = useState<string | null>(null)
  const [isAsking, setAsking] = useState(false)

  const leaveAfter = async (
    save: Promise<unknown> | undefined,
    go: () => void,
    onFailure?: () => void,
  ) => {
    const own = ++latest.current
    try {
      await save
    } catch (error) {
      if (own !== latest.current) return
      setFailure(describeBridgeError(error, unknownEmailFailure))
      onFailure?.()
      return
    }
    if (own !== latest.current) return
    setFailure(null)
    go()
  }

  return {
    failure,
    leave: (go: () => void) => leaveAfter(editor.current?.save(), go),
    close() {
      const save = editor.current && atMost(patience, editor.current.save())
      return leaveAfter(save ?? undefined, onClose, () => setAsking(true))
    },
    /** Present while the user has to decide about words that can't be saved. */
    question: isAsking && {
      async discard() {
        editor.current?.discard()
        onClose()
      },
      keep: () => setAsking(false),
    },
  }
}

async function atMost(time: number, work: Promise<unknown>) {
  let timer: ReturnType<typeof setTimeout> | undefined
  const tooLong = new Promise((_, reject) => {
    timer = setTimeout(() => reject(new Error('Saving your reply takes too long.')), time)
  })
  try {
    await Promise.race([work, tooLong])
  } finally {
    clearTimeout(timer)
  }
}
