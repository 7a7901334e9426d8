import { WindowGoneError } from '../../platform/WindowGoneError.ts'
import type { ShellState } from '../ShellState.ts'
import type { SendToWindow } from './registerChannel.ts'

export function createSendToWindow(shell: ShellState): SendToWindow {
  return (channel, payload) => {
    const window = shell.mainWindow
    if (!window || window.isDestroyed()) return false
    try {
      window.send(channel, payload)
      return true
    } catch (error) {
      // The page may have gone since the last notice of it.
      if (error instanceof WindowGoneError) return false
      throw error
    }
  }
}
