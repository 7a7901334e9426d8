/*
 * Shows a context as its own thumbnail where it has one, otherwise as an icon for its kind.
 */
import {
  BookOpen,
  File,
  FileAudio,
  FileImage,
  FileText,
  FileVideo,
  Folder,
  type LucideIcon,
  Mail,
  Presentation,
  Sheet,
} from 'lucide-react'
import type { ContextAttachment } from '../../../../shared/records/runProfiles.ts'
import styles from './ComposerContextThumbnail.module.css'

/**
 * The Record type demands an entry for each presentation, so a new one fails type checking until
 * it gets an icon here.
 */
const icons: Record<NonNullable<ContextAttachment['presentation']>, LucideIcon> = {
  image: FileImage,
  audio: FileAudio,
  video: FileVideo,
  spreadsheet: Sheet,
  presentation: Presentation,
  email: Mail,
  pdf: FileText,
  document: FileText,
  text: FileText,
}

/** What an attachment looks like, or what kind of thing it is. */
export function ComposerContextThumbnail({ context }: { context: ContextAttachment }) {
  const { kind, presentation, thumbnail } = context
  if (thumbnail)
    return (
      <img
        className={styles.thumbnail}
        src={thumbnail.dataUrl}
        width={thumbnail.width}
        height={thumbnail.height}
        alt=""
        draggable={false}
      />
    )
  // Presentation counts for files alone: a file with "pdf" gets FileText, one without a
  // presentation gets File, and a folder stays Folder whatever it carries.
  const Icon = {
    memory: BookOpen,
    folder: Folder,
    file: presentation ? icons[presentation] : File,
  }[kind]
  return <Icon size={16} strokeWidth={1.75} aria-hidden />
}
