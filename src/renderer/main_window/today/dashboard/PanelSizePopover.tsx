/*
 * Offers sizes in two ways, as presets and as single steps, for the width and the height. It keeps
 * no size of its own: what is pressed, shown or disabled is worked out from the layout item at the
 * current breakpoint, and each click only sends a PanelSize to onResize. The caller changes the
 * dashboard, and the new item then comes back as a prop.
 */
import { Minus, Plus, Scaling } from 'lucide-react'
import type { ReactNode } from 'react'
import {
  type DashboardBreakpoint,
  DashboardColumns,
  type DashboardLayoutItem,
  type DashboardPanelType,
  PanelSizeLimits,
} from '../../../../shared/records/dashboard.ts'
import { Button } from '../../shell/elements/Button.tsx'
import { IconButton } from '../../shell/elements/IconButton.tsx'
import { Popover } from '../../shell/elements/Popover.tsx'
import {
  type HeightPreset,
  type PanelStep,
  presetPanelHeight,
  type WidthPreset,
  widthPresetColumns,
} from './dashboardSteps.ts'
import { panelHeightPixels } from './gridLayout.ts'
import styles from './PanelSizePopover.module.css'

/**
 * Each choice has just one key, by which the receiver tells them apart, so a further kind needs a
 * key of its own.
 */
export type PanelSize = { width: WidthPreset } | { height: HeightPreset } | { step: PanelStep }

interface Props {
  name: string
  panelType: DashboardPanelType
  breakpoint: DashboardBreakpoint
  /**
   * The panel's place at the given breakpoint; both must belong together, or the width would be
   * compared with the wrong number of columns.
   */
  item: DashboardLayoutItem
  onResize: (size: PanelSize) => void
}

/**
 * Shown in this order. The pairs are typed, so a misspelt preset doesn't compile.
 */
const widths: [WidthPreset, string][] = [
  ['full', 'Full'],
  ['half', 'Half'],
  ['third', 'Third'],
  ['quarter', 'Quarter'],
]
const heights: [HeightPreset, string][] = [
  ['compact', 'Compact'],
  ['standard', 'Standard'],
  ['tall', 'Tall'],
]

/** Sizes a panel without dragging. */
export function PanelSizePopover({ name, panelType, breakpoint, item, onResize }: Props) {
  const columns = DashboardColumns[breakpoint]
  // The least width differs by breakpoint, while the height limits are the same for all of them.
  const { minWidth, minHeight, maxHeight } = PanelSizeLimits[panelType]
  // When stacked, the whole width part is left out and only the height can be set. The width is
  // shown as a rounded share of the columns: 5 of 12 would read 42%.
  return (
    <Popover
      label={`Size ${name}`}
      align="end"
      className={styles.panel}
      renderButton={(button) => (
        <Button
          {...button}
          kind="quiet"
          small
          aria-label={`Size ${name}`}
          icon={<Scaling size={14} aria-hidden />}
        >
          Size
        </Button>
      )}
    >
      <h3>{name} size</h3>
      {breakpoint !== 'stacked' && (
        <>
          <Presets label="Width presets" title="Width">
            {widths.map(([preset, label]) => {
              // Null means that the preset can't be used here; its button is then disabled, and
              // its title says why. Null never equals the item's width, so such a button isn't
              // shown as pressed. After single steps the width may match no preset, and then none
              // is pressed.
              const width = widthPresetColumns(panelType, breakpoint, preset)
              return (
                <Button
                  key={preset}
                  small
                  aria-pressed={width === item.w}
                  disabled={width === null}
                  title={
                    width === null ? 'Too narrow for this panel or dashboard width' : undefined
                  }
                  onClick={() => onResize({ width: preset })}
                >
                  {label}
                </Button>
              )
            })}
          </Presets>
          <Adjust
            label="Panel width"
            value={`${Math.round((item.w / columns) * 100)}%`}
            less="Narrower"
            isLeast={item.w <= minWidth[breakpoint]}
            onLess={() => onResize({ step: 'narrower' })}
            more="Wider"
            isMost={item.w >= columns}
            onMore={() => onResize({ step: 'wider' })}
          />
        </>
      )}
      <Presets label="Height presets" title="Height">
        {heights.map(([preset, label]) => (
          <Button
            key={preset}
            small
            aria-pressed={presetPanelHeight(panelType, breakpoint, preset) === item.h}
            onClick={() => onResize({ height: preset })}
          >
            {label}
          </Button>
        ))}
      </Presets>
      <Adjust
        label="Panel height"
        value={`${panelHeightPixels(item.h)} px`}
        less="Shorter"
        isLeast={item.h <= minHeight}
        onLess={() => onResize({ step: 'shorter' })}
        more="Taller"
        isMost={item.h >= maxHeight}
        onMore={() => onResize({ step: 'taller' })}
      />
    </Popover>
  )
}

/**
 * The group takes its name from the label, so the visible title is hidden from screen readers,
 * which would otherwise read both.
 */
function Presets({
  label,
  title,
  children,
}: {
  label: string
  title: string
  children: ReactNode
}) {
  return (
    <fieldset className={styles.presets} aria-label={label}>
      <span aria-hidden>{title}</span>
      {children}
    </fieldset>
  )
}

/**
 * The limits come in as flags, so this row knows nothing of columns or rows. The caller compares
 * with <= and >=, which also stops further steps when an item already lies beyond a limit.
 */
interface AdjustProps {
  label: string
  value: string
  less: string
  isLeast: boolean
  onLess: () => void
  more: string
  isMost: boolean
  onMore: () => void
}

/**
 * The value is in an output element, which screen readers treat as a polite live region: after a
 * press on either button the new size can be read without moving the focus.
 */
function Adjust({ label, value, less, isLeast, onLess, more, isMost, onMore }: AdjustProps) {
  return (
    <div className={styles.adjust}>
      <span>Adjust</span>
      <IconButton
        label={less}
        icon={<Minus size={15} />}
        small
        disabled={isLeast}
        onClick={onLess}
      />
      <output aria-label={label}>{value}</output>
      <IconButton label={more} icon={<Plus size={15} />} small disabled={isMost} onClick={onMore} />
    </div>
  )
}
