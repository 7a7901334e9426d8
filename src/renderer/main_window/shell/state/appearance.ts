import type { Appearance, ThemeFamily } from '../../../../shared/records/windowSettings.ts'

/** How the window looks, and the ways to change it, which also save the choice. */
export interface AppearanceControls {
  appearance: Appearance
  themeFamily: ThemeFamily
  onAppearanceChange: (value: Appearance) => void
  onThemeFamilyChange: (value: ThemeFamily) => void
}
