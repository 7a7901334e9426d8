/*
 * Offers a jump to the next day that has meetings, or says that the coming days have none. A day
 * that was found is shown at once, whether or not the search has ended. The absence is told only
 * when the search is through and today's own briefing is complete; until then nothing is shown, as
 * meetings might still turn up.
 */
import { ArrowRight } from 'lucide-react'
import type { BriefingSnapshot } from '../../../../shared/records/briefing.ts'
import { Button } from '../../shell/elements/Button.tsx'
import { countLabel } from '../../shell/helpers/countLabel.ts'
import { formatTime } from '../../shell/helpers/formatTime.ts'
import styles from './BriefingView.module.css'
import { isCompleteBriefing, useNextBriefing } from './useNextBriefing.ts'

interface Props {
  today: string
  /** Of today. */
  snapshot: BriefingSnapshot | null
  onSelectDate: (date: string) => void
}

/** On a day without meetings: when the next ones are. */
export function NextBriefingNotice({ today, snapshot, onSelectDate }: Props) {
  const { next, isChecked } = useNextBriefing(today)
  if (next)
    return (
      <Button onClick={() => onSelectDate(next.date)}>
        Next briefing: {formatTime(next.date, 'longWeekday')},{' '}
        {countLabel(next.count, 'meeting', 'meetings')}
        <ArrowRight size={16} aria-hidden />
      </Button>
    )
  if (!isChecked || !isCompleteBriefing(snapshot)) return null
  return <p className={styles.quiet}>No external meetings in the next seven days.</p>
}
