/*
 * Lets the user choose the theme family and whether the window is light, dark or follows the
 * system. It keeps no state: both values and both change handlers come in through
 * AppearanceControls, so a click shows only once the parent passes the new value back.
 */
import { Moon, Sun } from 'lucide-react'
import type { Appearance, ThemeFamily } from '../../../../shared/records/windowSettings.ts'
import { SegmentedControl } from '../elements/SegmentedControl.tsx'
import { SettingsSection } from '../elements/SettingsSection.tsx'
import type { AppearanceControls } from '../state/appearance.ts'
import styles from './AppearanceSection.module.css'
import { ChoiceCard } from './ChoiceCard.tsx'

/**
 * The order here is the order of the cards. The value is what gets stored in themeFamily and also
 * what the swatch uses as its data-theme.
 */
const families: { value: ThemeFamily; name: string; description: string }[] = [
  {
    value: 'cartography',
    name: 'Executive Cartography',
    description: 'Calm and precise',
  },
  {
    value: 'mission-control',
    name: 'Agentic Mission Control',
    description: 'High contrast',
  },
]

const appearances: { value: Appearance; label: string; icon?: React.ReactNode }[] = [
  { value: 'system', label: 'System' },
  { value: 'light', label: 'Light', icon: <Sun size={16} aria-hidden /> },
  { value: 'dark', label: 'Dark', icon: <Moon size={16} aria-hidden /> },
]

export function AppearanceSection({
  appearance,
  themeFamily,
  onAppearanceChange,
  onThemeFamilyChange,
}: AppearanceControls) {
  // Needed for the summary only: 'cartography' with 'dark' reads "Executive Cartography · dark",
  // the second part being the raw value and not its label.
  const family = families.find(({ value }) => value === themeFamily)
  return (
    <SettingsSection title="Appearance" summary={`${family?.name} · ${appearance}`}>
      <div className={styles.families}>
        {families.map(({ value, name, description }) => (
          <ChoiceCard
            key={value}
            title={name}
            description={description}
            isChosen={value === themeFamily}
            onChoose={() => onThemeFamilyChange(value)}
          >
            <FamilySwatch family={value} />
          </ChoiceCard>
        ))}
      </div>
      <SegmentedControl
        label="Appearance"
        options={appearances}
        value={appearance}
        onChange={onAppearanceChange}
      />
    </SettingsSection>
  )
}

/** A small map in the colours of the family, by day or by night as the window is now. */
function FamilySwatch({ family }: { family: ThemeFamily }) {
  // Each swatch carries the family of its own card, not the chosen one, so both can be compared
  // side by side. The circles sit on the corner points of the links path, such as 84,60 and
  // 118,28, so moving one means changing both. The drawing is hidden from assistive tools because
  // the card's title already names the family.
  return (
    <svg className={styles.swatch} data-theme={family} viewBox="0 0 240 88" aria-hidden>
      <rect width="240" height="88" className={styles.ground} />
      <rect width="44" height="88" className={styles.panel} />
      <path d="M10 16h24M10 28h18M10 40h21M10 52h15" className={styles.rail} />
      <path d="M84 60 L118 28 L160 44 L200 22 M118 28 L132 68 L160 44" className={styles.links} />
      <circle cx="84" cy="60" r="5" className={styles.teal} />
      <circle cx="118" cy="28" r="8" className={styles.gold} />
      <circle cx="132" cy="68" r="4" className={styles.ember} />
      <circle cx="160" cy="44" r="6" className={styles.blue} />
      <circle cx="200" cy="22" r="4" className={styles.violet} />
    </svg>
  )
}
