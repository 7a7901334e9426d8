import type { LucideIcon } from 'lucide-react'

/** A page as a navigation shows it. */
export interface LinkedPage {
  path: string
  label: string
  icon: LucideIcon
}
