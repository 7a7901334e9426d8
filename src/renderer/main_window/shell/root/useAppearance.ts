import { useLayoutEffect, useState } from 'react'
import type { WindowSettings } from '../../../../shared/records/windowSettings.ts'
import { BridgeClient } from '../client/BridgeClient.ts'
import { rendererDiagnostics } from '../client/rendererDiagnostics.ts'
import type { AppearanceControls } from './appearance.ts'

export type Look = Pick<WindowSettings, 'appearance' | 'themeFamily'>

export const firstLook: Look = { appearance: 'system', themeFamily: 'cartography' }

/** The styles read the look from the document's root. */
export function showLook({ appearance, themeFamily }: Look) {
  Object.assign(document.documentElement.dataset, { appearance, theme: themeFamily })
}

/** The look of the window; `adopt` takes over a saved one. */
export function useAppearance(
  initial: Look,
): AppearanceControls & { adopt: (saved: Look) => void } {
  const [look, setLook] = useState(initial)
  // Before the first picture, which would flash in other colours.
  useLayoutEffect(() => showLook(look), [look])

  const change = (choice: Partial<Look>) => {
    setLook((current) => ({ ...current, ...choice }))
    BridgeClient.updateSettings(choice).catch((error) =>
      rendererDiagnostics.capture('renderer.recovery', error),
    )
  }
  return {
    appearance: look.appearance,
    themeFamily: look.themeFamily,
    onAppearanceChange: (appearance) => change({ appearance }),
    onThemeFamilyChange: (themeFamily) => change({ themeFamily }),
    adopt: setLook,
  }
}
