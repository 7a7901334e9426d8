/*
 * Draws the icon of a saved view, looked up by the view's id; an id that the table lacks gets the
 * text search icon instead.
 */
import {
  Archive,
  CalendarRange,
  Handshake,
  HeartPulse,
  Library,
  type LucideIcon,
  Scale,
  TextSearch,
} from 'lucide-react'

const icons: Record<string, LucideIcon> = {
  commitments: Handshake,
  'relationship-freshness': HeartPulse,
  decisions: Scale,
  references: Library,
  planning: CalendarRange,
  archive: Archive,
}

export function SavedViewIcon({ viewId, size = 18 }: { viewId: string; size?: number }) {
  const Icon = icons[viewId] ?? TextSearch
  return <Icon size={size} strokeWidth={1.75} />
}
