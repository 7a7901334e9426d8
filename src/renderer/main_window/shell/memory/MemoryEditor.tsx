import { defaultKeymap, history, historyKeymap } from '@codemirror/commands'
import { markdown, markdownLanguage } from '@codemirror/lang-markdown'
import { HighlightStyle, syntaxHighlighting } from '@codemirror/language'
import { search, searchKeymap } from '@codemirror/search'
import { EditorState } from '@codemirror/state'
import { drawSelection, EditorView, keymap } from '@codemirror/view'
import { tags } from '@lezer/highlight'
import { useEffect, useRef, useState } from 'react'
import styles from './MemoryEditor.module.css'

interface Props {
  value: string
  onChange?: (text: string) => void
}

/** Edits Markdown. It keeps its own text from the moment it is shown. */
export function MemoryEditor({ value, onChange }: Props) {
  const place = useRef<HTMLDivElement>(null)
  const report = useRef(onChange)
  report.current = onChange
  const [firstText] = useState(value)

  useEffect(() => {
    const changes = EditorView.updateListener.of(({ docChanged, state }) => {
      if (docChanged) report.current?.(state.sliceDoc())
    })
    const state = EditorState.create({
      doc: firstText,
      extensions: [changes, lineBreaks(firstText), setUp],
    })
    const view = new EditorView({ state, parent: place.current! })
    view.focus()
    return () => view.destroy()
  }, [firstText])
  return <div ref={place} className={styles.editor} />
}

/** A file of another system keeps its line ends, or every line of it would count as changed. */
function lineBreaks(text: string) {
  const isUniform = text.includes('\r\n') && !/(?:^|[^\r])\n/.test(text)
  return isUniform ? EditorState.lineSeparator.of('\r\n') : []
}

const highlighting = HighlightStyle.define([
  { tag: tags.heading, fontWeight: '650', color: 'var(--ink)' },
  { tag: tags.strong, fontWeight: '700' },
  { tag: tags.emphasis, fontStyle: 'italic' },
  { tag: tags.strikethrough, textDecoration: 'line-through' },
  { tag: tags.monospace, fontFamily: 'var(--face-code)', fontSize: '0.9em' },
  { tag: [tags.link, tags.url], color: 'var(--accent)' },
  { tag: tags.quote, color: 'var(--ink-soft)' },
  { tag: [tags.processingInstruction, tags.contentSeparator], color: 'var(--ink-muted)' },
])

const setUp = [
  history(),
  drawSelection(),
  search({ top: true }),
  markdown({ base: markdownLanguage }),
  syntaxHighlighting(highlighting),
  EditorView.lineWrapping,
  EditorView.contentAttributes.of({ 'aria-label': 'Memory text', spellcheck: 'true' }),
  keymap.of([...defaultKeymap, ...historyKeymap, ...searchKeymap]),
]
