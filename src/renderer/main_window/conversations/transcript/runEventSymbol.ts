/*
 * Picks the icon component, not a drawn element, for a run event by its type. A failure is told
 * apart by its code, so that a cancelled or redirected run doesn't carry the warning triangle;
 * types without a case share one icon.
 */
import {
  Activity,
  Bot,
  Check,
  CircleStop,
  Compass,
  CornerDownRight,
  FileText,
  MessageSquare,
  TriangleAlert,
} from 'lucide-react'
import type { RunEvent } from '../../../../shared/records/runs.ts'

export function runEventSymbol(event: RunEvent) {
  switch (event.type) {
    case 'failed':
      if (event.code === 'cancelled') return CircleStop
      return event.code === 'redirected' ? CornerDownRight : TriangleAlert
    case 'user':
      return MessageSquare
    case 'completed':
    case 'receipt':
      return Check
    case 'policy':
      return Compass
    case 'run-profile':
      return Bot
    case 'artifact':
      return FileText
    default:
      return Activity
  }
}
