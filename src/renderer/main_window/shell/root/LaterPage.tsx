/*
 * Renders a placeholder page from the title, text and icon it is given, with one button that
 * navigates to the memory overview. It holds no state of its own, but `useNavigate` needs a router
 * somewhere above it.
 */
import { Compass, type LucideIcon } from 'lucide-react'
import { useNavigate } from 'react-router'
import { Button } from '../elements/Button.tsx'
import { AppRoutes } from '../state/AppRoutes.ts'
import styles from './LaterPage.module.css'

interface Props {
  title: string
  text: string
  icon: LucideIcon
}

/** Says what will be here, and leads back to what is. */
export function LaterPage({ title, text, icon: Icon }: Props) {
  const navigate = useNavigate()
  return (
    <div className={styles.page}>
      <div className={styles.chart} aria-hidden>
        <Icon size={28} strokeWidth={1.5} />
      </div>
      <h1>{title}</h1>
      <p>{text}</p>
      <Button
        icon={<Compass size={16} aria-hidden />}
        onClick={() => navigate(AppRoutes.memoryOverview)}
      >
        Open your memory
      </Button>
    </div>
  )
}
