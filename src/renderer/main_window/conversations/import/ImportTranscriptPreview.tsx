/*
 * Renders a read-only view of a conversation from a single `ImportPreview`: counts, warnings, the
 * opening messages, a line for the gap and the closing messages. It fetches nothing and changes
 * nothing; its one action is to open the copy that has already been imported. The label for the
 * answering side is worked out once from the source and handed to each message card.
 */
import { CircleCheck, Info, TriangleAlert } from 'lucide-react'
import { Fragment, useId } from 'react'
import { useNavigate } from 'react-router'
import type {
  ImportPreview,
  ImportPreviewMessage,
} from '../../../../shared/records/conversationImports.ts'
import { Button } from '../../shell/elements/Button.tsx'
import { Notice } from '../../shell/elements/Notice.tsx'
import { StatusPill } from '../../shell/elements/StatusPill.tsx'
import { countLabel } from '../../shell/helpers/countLabel.ts'
import { MarkdownView } from '../../shell/reader/MarkdownView.tsx'
import { conversationPath } from '../conversationPath.ts'
import styles from './ImportTranscriptPreview.module.css'
import { ImportOmissionTexts, importAssistantLabel } from './importTexts.ts'

/** How a conversation begins and ends, and what an import would leave out of it. */
export function ImportTranscriptPreview({ preview }: { preview: ImportPreview }) {
  // A preview may come without `omissions`, and the empty default lets the length check and the
  // list below go without a test for undefined.
  const { candidate, firstMessages, lastMessages, messageCount, omissions = [] } = preview
  const { title, importedConversationId } = candidate
  const navigate = useNavigate()
  // Ties the article to its heading with an id that stays unique when several previews are on the
  // page.
  const titleId = useId()
  const assistant = importAssistantLabel(candidate.sourceId)
  // Any status other than `complete` is shown as a partial reconstruction.
  const isComplete = preview.extractionStatus === 'complete'
  // Counts the messages that aren't shown. Of 50 messages with 3 at each end, 44 lie between; the
  // lower bound keeps the number from going negative when the lists hold more than `messageCount`
  // says.
  const between = Math.max(0, messageCount - firstMessages.length - lastMessages.length)
  // Both lists are drawn as one, and the line for the gap goes before the message whose index
  // equals the length of the first list. With 3 opening messages that is index 3, the first
  // closing one, so without closing messages there is no such line. The ordinals serve as keys, so
  // the two lists must not share a message.
  return (
    <article aria-labelledby={titleId} className={styles.preview}>
      <header>
        <p className="eyebrow">Read-only preview</p>
        <h2 id={titleId} dir="auto">
          {title}
        </h2>
        <p className={styles.counts}>
          {preview.userMessageCount.toLocaleString()} from you ·{' '}
          {preview.assistantMessageCount.toLocaleString()} from {assistant}
        </p>
        <StatusPill tone={isComplete ? 'good' : 'warning'}>
          {isComplete ? (
            <CircleCheck size={14} aria-hidden />
          ) : (
            <TriangleAlert size={14} aria-hidden />
          )}
          {isComplete ? 'Complete visible transcript' : 'Partial reconstruction'}
        </StatusPill>
      </header>
      {omissions.length > 0 && (
        <ul className={styles.omissions}>
          {omissions.map((omission) => (
            <li key={omission}>
              <Info size={14} aria-hidden />
              {ImportOmissionTexts[omission]}
            </li>
          ))}
        </ul>
      )}
      {preview.continuationMayBeBounded && (
        <Notice title="Long conversation">
          The first continuation uses opening, relevant, and recent turns; the complete transcript
          stays visible here.
        </Notice>
      )}
      {preview.updateCompatibility === 'incompatible' && (
        <Notice tone="warning">
          The source no longer matches the imported prefix, so it cannot be updated automatically.
        </Notice>
      )}
      {importedConversationId && (
        <Button
          className={styles.open}
          onClick={() => navigate(conversationPath(importedConversationId))}
        >
          Open imported conversation
        </Button>
      )}
      {[...firstMessages, ...lastMessages].map((message, index) => (
        <Fragment key={message.ordinal}>
          {index === firstMessages.length && (
            <p className={styles.between}>{countLabel(between, 'message')} between</p>
          )}
          <ImportMessageCard message={message} assistant={assistant} />
        </Fragment>
      ))}
    </article>
  )
}

interface MessageProps {
  message: ImportPreviewMessage
  /** Who answers. */
  assistant: string
}

/**
 * Every role but `user` is shown under the assistant's name.
 */
function ImportMessageCard({ message, assistant }: MessageProps) {
  const { ordinal, role, text, attachmentLabels, workStepCount, truncated } = message
  // Conditions that don't hold leave `false` in the array, and the filter takes them out. A
  // shortened message with 3 work steps gets two notes joined by a dot; one with neither gets an
  // empty array and no line at all.
  const notes = [
    workStepCount > 0 && `${countLabel(workStepCount, 'work step')} collapsed`,
    truncated && 'Preview shortened',
  ].filter(Boolean)
  // The user's text stays a plain paragraph, so Markdown signs typed there appear as typed.
  // Answers are rendered as Markdown.
  return (
    <section className={styles.message} data-role={role}>
      <header>
        <h3>{role === 'user' ? 'You' : assistant}</h3>
        <small>Message {ordinal.toLocaleString()}</small>
      </header>
      {role === 'user' ? <p dir="auto">{text}</p> : <MarkdownView markdown={text} />}
      {attachmentLabels.length > 0 && (
        <ul aria-label="Attachments">
          {attachmentLabels.map((label, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: two files may have the same name.
            <li key={index}>{label}</li>
          ))}
        </ul>
      )}
      {notes.length > 0 && <small>{notes.join(' · ')}</small>}
    </section>
  )
}
