/*
 * Draws the choice of communication style during setup: a few cards for the manner of speaking,
 * and a text field for the user's own words. It keeps no state. The style comes in as `value`, and
 * both the cards and the text field answer with a copy in which one field is replaced.
 */
import type { CommunicationStyle } from '../../../../shared/records/communication.ts'
import { Disclosure } from '../elements/Disclosure.tsx'
import { TextArea } from '../elements/TextArea.tsx'
import { ChoiceCard } from '../settings/ChoiceCard.tsx'
import styles from './CommunicationStyleField.module.css'

/**
 * Each `style` serves as a React key, so none may appear twice. Unlike the presets in the
 * settings, these leave length, tone and challenge as they are.
 */
const presets: { style: CommunicationStyle['style']; label: string; text: string }[] = [
  {
    style: 'direct',
    label: 'Direct',
    text: 'Lead with the answer, then explain what matters.',
  },
  {
    style: 'considered',
    label: 'Considered',
    text: 'Give me the reasoning and the alternatives before the recommendation.',
  },
  {
    style: 'plain',
    label: 'Plain',
    text: 'Simple language, no jargon. Explain as you go.',
  },
]

interface Props {
  /**
   * A choice shows only once the owner has passed the new value back in.
   */
  value: CommunicationStyle
  onChange: (value: CommunicationStyle) => void
}

/** How the assistant should speak, as a first choice; the settings know more. */
export function CommunicationStyleField({ value, onChange }: Props) {
  // Cards and text don't disturb each other: with “plain” chosen, typing changes `custom` and
  // keeps “plain”.
  return (
    <fieldset className={styles.field}>
      <legend>Communication style</legend>
      <p className={styles.note}>More personality options are available in Settings after setup.</p>
      <div className={styles.presets}>
        {presets.map(({ style, label, text }) => (
          <ChoiceCard
            key={style}
            title={label}
            description={text}
            isChosen={value.style === style}
            onChoose={() => onChange({ ...value, style })}
          />
        ))}
      </div>
      <Disclosure title="Customize the style">
        <TextArea
          label="Communication style"
          hiddenLabel
          className={styles.ownWords}
          rows={3}
          maxLength={2000}
          placeholder="In your own words: what should Tavrin always or never do?"
          value={value.custom}
          onChange={(event) => onChange({ ...value, custom: event.target.value })}
        />
      </Disclosure>
    </fieldset>
  )
}
