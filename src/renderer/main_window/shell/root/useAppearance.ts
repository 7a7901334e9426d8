/*
 * Keeps the window's look in React state and copies it to the document's root and to
 * `localStorage`. A choice of the user is shown and then sent off to be saved, while `adopt` only
 * shows a look, without sending it back.
 */
import { useState } from 'react'
import type { WindowSettings } from '../../../../shared/records/windowSettings.ts'
import { BridgeClient } from '../client/BridgeClient.ts'
import { rendererDiagnostics } from '../client/rendererDiagnostics.ts'
import type { AppearanceControls } from '../state/appearance.ts'

type Look = Pick<WindowSettings, 'appearance' | 'themeFamily'>

/** The look of the window; `adopt` takes over the saved one. */
export function useAppearance(): AppearanceControls & { adopt: (saved: Look) => void } {
  const [look, setLook] = useState<Look>({ appearance: 'system', themeFamily: 'cartography' })

  const show = ({ appearance, themeFamily }: Look) => {
    setLook({ appearance, themeFamily })
    // The styles read it from the document's root, and `rememberedLook.js` at the next start.
    const attributes = { appearance, theme: themeFamily }
    Object.assign(document.documentElement.dataset, attributes)
    localStorage.setItem('tav.look', JSON.stringify(attributes))
  }
  const change = (choice: Partial<Look>) => {
    // Shown before the save is answered, so a failed save is recorded but the choice stays
    // visible. Only the changed field is sent.
    show({ ...look, ...choice })
    BridgeClient.updateSettings(choice).catch((error) =>
      rendererDiagnostics.capture('renderer.recovery', error),
    )
  }
  return {
    ...look,
    onAppearanceChange: (appearance) => change({ appearance }),
    onThemeFamilyChange: (themeFamily) => change({ themeFamily }),
    adopt: show,
  }
}
