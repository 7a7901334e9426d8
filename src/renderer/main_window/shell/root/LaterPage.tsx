import {
  Activity,
  Compass,
  FileInput,
  HeartPulse,
  ListChecks,
  type LucideIcon,
  MessagesSquare,
  Milestone,
  Target,
} from 'lucide-react'
import { useNavigate } from 'react-router'
import { Button } from '../elements/Button.tsx'
import { AppRoutes } from './AppRoutes.ts'
import styles from './LaterPage.module.css'

interface Later {
  icon: LucideIcon
  title: string
  text: string
}

/** The pages that are still to come, by path. Whoever builds one takes it off this list. */
export const laterPages: Record<string, Later> = {
  [AppRoutes.setup]: {
    icon: Milestone,
    title: 'Setup continues here',
    text: 'Connecting your e-mail, calendar and earlier conversations comes with a later version.',
  },
  [AppRoutes.conversations]: {
    icon: MessagesSquare,
    title: 'Conversations',
    text: 'Ask about anything in your memory, and hand over work. This comes with a later version.',
  },
  [AppRoutes.conversationImport]: {
    icon: MessagesSquare,
    title: 'Import conversations',
    text: 'Bring in what you have discussed elsewhere. This comes with a later version.',
  },
  [AppRoutes.work]: {
    icon: ListChecks,
    title: 'Work',
    text: 'Routines that Tavrin does for you, and the decisions it needs from you. This comes with a later version.',
  },
  [AppRoutes.activity]: {
    icon: Activity,
    title: 'Activity',
    text: 'What Tavrin has done, and when. This comes with a later version.',
  },
  [AppRoutes.memoryPriorities]: {
    icon: Target,
    title: 'Priorities',
    text: 'What matters most now, drawn from your memory. This comes with a later version.',
  },
  [AppRoutes.memoryImport]: {
    icon: FileInput,
    title: 'Import documents',
    text: 'Bring in folders of notes and files. This comes with a later version. Markdown documents that you put into the workspace folder yourself appear at once.',
  },
  [AppRoutes.memoryHealth]: {
    icon: HeartPulse,
    title: 'Memory health',
    text: 'Contradictions, stale facts and lost links, with their repairs. This comes with a later version.',
  },
}

/** Says what will be here, and leads back to what is. */
export function LaterPage({ path }: { path: string }) {
  const navigate = useNavigate()
  const { icon: Icon, title, text } = laterPages[path]!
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
