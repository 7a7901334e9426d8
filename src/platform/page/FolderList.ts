/*
 * Draws the contents of a folder as a list box and keeps track of which entries are chosen. Mouse
 * and keys both lead to one method that changes the choice, which then marks the rows and tells
 * the owner. Rows and entries are parallel lists, so an index found from a clicked row also names
 * its entry. The list opens nothing itself: it asks its owner to open a folder, accept the choice
 * or go up.
 */
import { element } from './element.ts'
import { icon } from './icon.ts'
import type { FolderEntry } from './pageTasks.ts'
import { onSurface } from './surface.ts'

interface FolderListNeeds {
  multiple: boolean
  changed(): void
  /** The user wants to see into this folder. */
  opened(folder: FolderEntry): void
  /** The user wants what is chosen, without going to the button. */
  accepted(): void
  up(): void
}

/** A folder's contents, of which the user chooses one or several by mouse or keyboard. */
export class FolderList {
  readonly element = element('div', { className: 'entries', role: 'listbox', tabIndex: 0 })
  #needs: FolderListNeeds
  #entries: FolderEntry[] = []
  #rows: HTMLElement[] = []
  /**
   * Holds the entry objects themselves, so a choice does not carry over to a new listing, even
   * where the names are the same.
   */
  #chosen = new Set<FolderEntry>()
  /**
   * The row that the keys start from and where a range begins; -1 when there is none.
   */
  #current = -1
  #typed = { text: '', at: 0 }

  constructor(needs: FolderListNeeds) {
    this.#needs = needs
    this.element.setAttribute('aria-label', 'Contents')
    this.element.setAttribute('aria-multiselectable', String(needs.multiple))
    onSurface<MouseEvent>(this.element, 'mousedown', (event, on) => {
      const toggles = event.ctrlKey || event.metaKey
      // A press beside the rows gives the index -1, which #choose ignores, so the choice stays.
      this.#choose(this.#indexOf(on), event.shiftKey ? 'range' : toggles ? 'toggle' : 'one')
    })
    onSurface(this.element, 'dblclick', (_, on) => {
      // The mouse press before it has already changed the choice, so this only has to accept it.
      if (this.#indexOf(on) >= 0) this.#accept()
    })
    onSurface<KeyboardEvent>(this.element, 'keydown', (event, on) => {
      // Keys typed into the name field of a new folder also arrive here. They don't start at the
      // list itself, so they are left to the field.
      if (on === this.element && this.#press(event)) event.preventDefault()
    })
  }

  get chosen() {
    // Follows the order of the listing, not the order in which the user chose.
    return this.#entries.filter((entry) => this.#chosen.has(entry))
  }

  show(entries: FolderEntry[], emptyText: string) {
    this.#entries = entries
    this.#rows = entries.map(drawEntry)
    this.#chosen.clear()
    this.#current = -1
    this.element.replaceChildren(...this.#rows)
    if (entries.length === 0) this.element.append(element('p', {}, emptyText))
    this.element.scrollTop = 0
    // Tells the owner too, even for an empty folder, so that its note and button match the cleared
    // choice.
    this.#mark()
  }

  /** Puts a row before the others for the name of a new folder; null when the user gives up. */
  askName(suggested: string) {
    const input = element('input', { value: suggested, spellcheck: false })
    input.setAttribute('aria-label', 'Name of the new folder')
    const row = element('div', { className: 'entry folder' }, icon('folder'), input)
    this.element.querySelector('p')?.remove()
    // This row is not among #rows, so the indexes of the others stay right and a press on it
    // chooses nothing.
    this.element.prepend(row)
    this.element.scrollTop = 0
    input.select()
    return new Promise<string | null>((resolve) => {
      const settle = (name: string | null) => {
        // The answer must be given before the row goes. Removing the focused field can raise blur,
        // which settles again with null, and a promise keeps its first answer.
        resolve(name)
        row.remove()
      }
      onSurface<KeyboardEvent>(row, 'keydown', (event) => {
        if (event.key !== 'Enter' && event.key !== 'Escape') return
        // Otherwise Enter could submit the form around the list, and Escape could close the whole
        // dialog.
        event.preventDefault()
        settle(event.key === 'Enter' ? input.value : null)
      })
      input.addEventListener('blur', () => settle(null))
    })
  }

  /**
   * Answers whether the key was used; the caller then stops the browser's own action, such as
   * scrolling. Other keys keep their usual effect.
   */
  #press(event: KeyboardEvent) {
    const last = this.#entries.length - 1
    const steps: Record<string, number> = {
      ArrowDown: this.#current + 1,
      ArrowUp: this.#current - 1,
      PageDown: this.#current + 10,
      PageUp: this.#current - 10,
      Home: 0,
      End: last,
    }
    const step = steps[event.key]
    const current = this.#entries[this.#current]
    // Comes before the steps, because ArrowUp is also among them and would move the choice
    // although Alt is held.
    if (event.key === 'Backspace' || (event.altKey && event.key === 'ArrowUp')) this.#needs.up()
    else if (step !== undefined) {
      // Keeps the step inside the list: from row 5 of 8 entries, PageDown aims at 15 and lands on
      // index 7. With no row yet, ArrowDown goes from -1 to 0. In an empty list the result is -1,
      // which chooses nothing.
      this.#choose(Math.min(Math.max(step, 0), last), event.shiftKey ? 'range' : 'one')
    } else if (event.key === 'Enter') this.#accept()
    else if (event.key === 'a' && event.ctrlKey && this.#needs.multiple) {
      this.#chosen = new Set(this.#entries)
      this.#mark()
    } else if (event.key.length === 1 && !event.ctrlKey && !event.altKey && !event.metaKey) {
      // A space toggles the current row when there is one, and counts as typed text when there is
      // none.
      if (event.key === ' ' && current) this.#choose(this.#current, 'toggle')
      else this.#findTyped(event.key.toLowerCase())
    } else return false
    return true
  }

  #accept() {
    const [only, ...others] = this.chosen
    // A single folder is opened; anything else, even an empty choice, is left to the owner to
    // judge.
    if (only?.isFolder && others.length === 0) this.#needs.opened(only)
    else this.#needs.accepted()
  }

  /**
   * An index without an entry changes nothing and tells nobody. Where one entry is allowed, toggle
   * and range both act like a plain choice.
   */
  #choose(index: number, how: 'one' | 'toggle' | 'range') {
    const entry = this.#entries[index]
    if (!entry) return
    if (!this.#needs.multiple || how === 'one') this.#chosen = new Set([entry])
    else if (how === 'range') {
      const from = this.#current < 0 ? index : this.#current
      const between = this.#entries.slice(Math.min(from, index), Math.max(from, index) + 1)
      // A range adds to the choice and takes nothing away, and its end becomes the next start.
      // From row 2, a range to 5 adds 2 to 5; a following one to 3 leaves all four chosen.
      for (const other of between) this.#chosen.add(other)
    } else if (!this.#chosen.delete(entry)) this.#chosen.add(entry)
    this.#current = index
    this.#mark()
  }

  #mark() {
    for (const [index, row] of this.#rows.entries()) {
      row.setAttribute('aria-selected', String(this.#chosen.has(this.#entries[index]!)))
      row.classList.toggle('current', index === this.#current)
    }
    const current = this.#rows[this.#current]
    current?.scrollIntoView({ block: 'nearest' })
    this.element.setAttribute('aria-activedescendant', current?.id ?? '')
    this.#needs.changed()
  }

  // Typing goes to the first name that begins so.
  #findTyped(letter: string) {
    const now = Date.now()
    // The pause counts from the last letter. "r" and then "e" after 500 ms look for "re", while
    // after 900 ms or more "e" starts anew. If no name fits, the choice stays but the text still
    // grows.
    const text = now - this.#typed.at < 900 ? this.#typed.text + letter : letter
    this.#typed = { text, at: now }
    const found = this.#entries.findIndex(({ name }) => name.toLowerCase().startsWith(text))
    this.#choose(found, 'one')
  }

  #indexOf(on: Element) {
    return this.#rows.indexOf(on.closest<HTMLElement>('.entry')!)
  }
}

/**
 * The id carries the index because the list names its current row by it in aria-activedescendant.
 */
function drawEntry(entry: FolderEntry, index: number) {
  const kind = entry.isFolder ? 'folder' : 'file'
  return element(
    'div',
    { className: `entry ${kind}`, role: 'option', id: `entry${index}`, ariaLabel: entry.name },
    icon(kind),
    element('span', { title: entry.name }, entry.name),
    element('span', { className: 'fact' }, entry.isFolder ? '' : sizeText(entry.size)),
    element('span', { className: 'fact' }, dateText(entry.changed)),
  )
}

let dates: Intl.DateTimeFormat | undefined

/** The format is made at its first use: this script is part of every page, and the first one is slow. */
function dateText(date: number | Date) {
  dates ??= new Intl.DateTimeFormat(undefined, { dateStyle: 'medium' })
  return dates.format(date)
}

const units = ['byte', 'kilobyte', 'megabyte', 'gigabyte', 'terabyte']

function sizeText(bytes: number) {
  // Each step is a factor of 1000. For 1536000 bytes the logarithm is about 6.19, a third of it
  // rounds down to 2, and 1.54 megabytes are shown. Counting at least one byte keeps an empty file
  // at step 0, as the logarithm of zero is minus infinity, and sizes beyond the last unit stay in
  // terabytes.
  const step = Math.min(Math.floor(Math.log10(Math.max(bytes, 1)) / 3), units.length - 1)
  return new Intl.NumberFormat(undefined, {
    style: 'unit',
    unit: units[step],
    // The short form of a few bytes is "55 byte".
    unitDisplay: step === 0 ? 'long' : 'short',
    maximumSignificantDigits: 3,
  }).format(bytes / 1000 ** step)
}
