import { defaultKeymap, history, historyKeymap, indentLess, indentMore } from '@codemirror/commands'
import { markdown, markdownLanguage } from '@codemirror/lang-markdown'
import { HighlightStyle, syntaxHighlighting } from '@codemirror/language'
import { search, searchKeymap } from '@codemirror/search'
import { EditorState } from '@codemirror/state'
import { type Command, drawSelection, EditorView, keymap } from '@codemirror/view'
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
      selection: { anchor: startOfBody(firstText) },
      extensions: [changes, lineBreaks(firstText), setUp],
    })
    const view = new EditorView({ state, parent: place.current! })
    view.focus()
    return () => view.destroy()
  }, [firstText])
  return <div ref={place} className={styles.editor} />
}

/** Below the heading with which most documents begin: a word before its sign would end it. */
function startOfBody(text: string) {
  return /^\s*#.*(?:\r?\n\s*)?/.exec(text)?.[0].replaceAll('\r\n', '\n').length ?? 0
}

/** The Tab key moves an item of a list. Elsewhere it leads on, as everywhere in the window. */
const indentItems =
  (change: Command): Command =>
  (view) => {
    const { state } = view
    const isInList = /^\s*(?:[-*+]|\d+[.)])\s/.test(
      state.doc.lineAt(state.selection.main.head).text,
    )
    return isInList && change(view)
  }

/** A file of another system keeps its line ends, or every line of it would count as changed. */
function lineBreaks(text: string) {
  const isUniform = text.includes('\r\n') && !/(?:^|[^\r])\n/.test(text)
  return isUniform ? EditorState.lineSeparator.of('\r\n') : []
}

const highlighting = HighlightStyle.define([
  { tag: tags.heading, fontWeight: '600', color: 'var(--ink)' },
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
  EditorView.perLineTextDirection.of(true),
  EditorView.contentAttributes.of({ 'aria-label': 'Memory text', spellcheck: 'true' }),
  keymap.of([
    { key: 'Tab', run: indentItems(indentMore), shift: indentItems(indentLess) },
    ...defaultKeymap,
    ...historyKeymap,
    ...searchKeymap,
  ]),
]
