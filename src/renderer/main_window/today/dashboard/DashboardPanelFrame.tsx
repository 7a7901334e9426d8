import { ArrowRight } from 'lucide-react'
import { type ReactNode, useId, useMemo, useState } from 'react'
import type { DashboardPanel } from '../../../../shared/records/dashboard.ts'
import { Button } from '../../shell/elements/Button.tsx'
import type { PanelDefinition } from '../panel/PanelDefinition.ts'
import { PanelFrameContext } from '../panel/PanelFrameContext.ts'
import styles from './DashboardPanelFrame.module.css'

interface Props {
  panel: DashboardPanel
  definition: PanelDefinition
  onFollowLink(path: string): void
  onEmpty(instanceId: string, isEmpty: boolean): void
  children: ReactNode
}

/** The card around a panel: its name, its controls, and the way on. */
export function DashboardPanelFrame({
  panel: { instanceId, panelType },
  definition: { name, icon: Icon, footerLink },
  onFollowLink,
  onEmpty,
  children,
}: Props) {
  const titleId = useId()
  const [headerSlot, setHeaderSlot] = useState<HTMLElement | null>(null)
  const frame = useMemo(
    () => ({ headerSlot, reportPanelEmpty: (isEmpty: boolean) => onEmpty(instanceId, isEmpty) }),
    [headerSlot, instanceId, onEmpty],
  )
  return (
    <section
      className={styles.frame}
      aria-labelledby={titleId}
      data-instance={instanceId}
      data-panel={panelType}
    >
      <header className={styles.head}>
        <Icon className={styles.icon} size={16} strokeWidth={1.75} aria-hidden />
        <h2 id={titleId}>{name}</h2>
        <div ref={setHeaderSlot} className={styles.controls} />
        {footerLink && (
          <Button kind="quiet" small onClick={() => onFollowLink(footerLink.path)}>
            {footerLink.label}
            <ArrowRight size={14} aria-hidden />
          </Button>
        )}
      </header>
      <div className={styles.body}>
        <PanelFrameContext value={frame}>{children}</PanelFrameContext>
      </div>
    </section>
  )
}
