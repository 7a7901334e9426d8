/*
 * Holds the text area and the list of skills that opens above it. The text lives in the shared
 * message, so typing, a chosen skill and a recalled earlier message all go through that store and
 * come back as the field's value. Keys are offered in turn to the suggestions, to closing the
 * list, to sending and to the history, and what none of them takes is left to the browser. Pasted
 * files become attachments.
 */
import { Sparkles } from 'lucide-react'
import { type ClipboardEvent, type KeyboardEvent, useEffect, useRef, useState } from 'react'
import type { SkillCatalogEntry } from '../../../../shared/records/runtimeStatus.ts'
import { useAssistantName } from '../../shell/state/useAssistantName.ts'
import { useConversations } from '../ConversationController.ts'
import styles from './MessageField.module.css'
import panel from './SuggestionList.module.css'
import { SuggestionList } from './SuggestionList.tsx'
import { applySkill, matchSkills, skillQuery } from './skills.ts'
import { useSuggestions } from './useSuggestions.ts'

interface Props {
  disabled: boolean
  offersSkills: boolean
  onSend: () => void
}

/** The text of the message. */
export function MessageField({ disabled, offersSkills, onSend }: Props) {
  const { message, aiChoice } = useConversations()
  const assistantName = useAssistantName()
  const text = message.use((state) => state.text)
  const focusRequests = message.use((state) => state.focusRequests)
  const field = useRef<HTMLTextAreaElement>(null)
  // Requests are counted, so asking twice moves the focus twice, which a flag that is already true
  // couldn't do. A count of 0 leaves the focus alone on mounting.
  useEffect(() => {
    if (focusRequests > 0) field.current!.focus()
  }, [focusRequests])

  /** The text for which the user needs no list of skills. */
  const [dismissed, setDismissed] = useState<string | null>(null)
  // Dismissal holds for exactly one text: changing a single character makes the two differ, and
  // the list can open again.
  const isChoosingSkill = offersSkills && skillQuery(text) !== null && text !== dismissed
  const catalog = aiChoice.use((state) => state.skills)
  const isReading = aiChoice.use((state) => state.isReading)
  // Empty while no skill is being chosen or the catalog is still null, so the suggestions have
  // nothing to select then.
  const skills = isChoosingSkill ? matchSkills(catalog?.skills ?? [], text) : []
  const choose = (skill: SkillCatalogEntry) => message.write(applySkill(text, skill))
  const suggestions = useSuggestions(text, skills, choose)

  // Tells press whether the key was used. With a modifier held it declines, so selecting with
  // Shift and the arrows, for instance, keeps working.
  const walk = (event: KeyboardEvent<HTMLTextAreaElement>) => {
    const { key, altKey, ctrlKey, metaKey, shiftKey, currentTarget } = event
    if (key !== 'ArrowUp' && key !== 'ArrowDown') return false
    if (altKey || ctrlKey || metaKey || shiftKey) return false
    // The caret's place goes along because an arrow key inside a longer text may only be meant to
    // move it; walkHistory then answers false.
    const { selectionStart, selectionEnd } = currentTarget
    const direction = key === 'ArrowUp' ? 'older' : 'newer'
    if (!message.walkHistory(direction, [selectionStart, selectionEnd])) return false
    // An earlier text is no question for a skill.
    setDismissed(message.use.getState().text)
    // Makes press cancel the default, so the caret doesn't move as well.
    return true
  }

  /** Each key is taken by the first that has a use for it. */
  const press = (event: KeyboardEvent<HTMLTextAreaElement>) => {
    // Enter also ends the spelling of a word in some scripts.
    if (event.nativeEvent.isComposing || suggestions.press(event, ['Enter', 'Tab'])) return
    // Order matters here, as Enter reaches sending only after the suggestions have declined it.
    // Shift+Enter falls through to walk, which returns false for it, so press returns early and
    // the browser inserts the line break.
    if (event.key === 'Escape' && isChoosingSkill) setDismissed(text)
    else if (event.key === 'Enter' && !event.shiftKey) onSend()
    else if (!walk(event)) return
    event.preventDefault()
  }

  const paste = (event: ClipboardEvent) => {
    // Copied into an array at once, because the browser empties the clipboard data when the event
    // is over, while attaching goes on after it.
    const files = [...event.clipboardData.files]
    if (files.length === 0) return
    // Copied cells come as text and as a picture of them; a copied file comes with its path as text.
    const isPicture = files.every(({ name }) => name === 'image.png')
    // Copied cells, with one "image.png" and plain text, keep the default: the text lands in the
    // field and the picture is attached. A copied "report.pdf" cancels it, so its path isn't typed
    // into the message. A lone picture without text cancels it too.
    if (!isPicture || !event.clipboardData.types.includes('text/plain')) event.preventDefault()
    void message.attachFiles(files)
  }

  return (
    <>
      {isChoosingSkill && (
        <div className={panel.panel}>
          {skills.length > 0 ? (
            <SuggestionList
              label="Available skills"
              {...suggestions.list}
              suggestions={skills.map(({ id, displayName, description, argumentHint }) => ({
                id,
                icon: <Sparkles size={16} strokeWidth={1.75} />,
                title: `/${displayName}`,
                detail: [argumentHint, description].filter(Boolean).join(' · '),
              }))}
              onChoose={(index) => choose(skills[index]!)}
            />
          ) : (
            <p role="status">{isReading ? 'Loading skills…' : noSkills(catalog?.status)}</p>
          )}
        </div>
      )}
      <textarea
        ref={field}
        className={styles.field}
        aria-label="Message"
        placeholder={
          disabled ? 'Restore a conversation to continue it' : `Ask ${assistantName} anything`
        }
        rows={1}
        disabled={disabled}
        {...(isChoosingSkill && suggestions.field)}
        value={text}
        onChange={(event) => message.write(event.target.value)}
        onKeyDown={press}
        onPaste={paste}
      />
    </>
  )
}

/**
 * A catalog that is still null has no status and counts as unavailable; "No matching skills" needs
 * one that was read and is ready.
 */
const noSkills = (status?: 'ready' | 'unavailable') =>
  status === 'ready' ? 'No matching skills' : 'Skills unavailable'
