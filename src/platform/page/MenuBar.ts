/*
 * Draws the application menu as a row of title buttons, each with a hidden list of entries, and
 * reports a pick as two numbers. `set` rebuilds the buttons, while the listeners are attached once
 * and look the buttons up in `#menus` at each event. Mouse and keys meet in `#show`, `#hide`,
 * `#close` and `#focus`, which share two pieces of state: the index of the open menu, and the
 * element that had the keyboard before the menu took it.
 */
import { element } from './element.ts'
import type { DrawnMenu } from './pageTasks.ts'
import { onSurface, surface, withRoot } from './surface.ts'

const height = '30px'
/**
 * With Option a Mac types characters, so the Alt keys of the menu are left out there.
 */
const isMac = navigator.platform.startsWith('Mac')

interface DrawnTitle {
  title: HTMLButtonElement
  menu: HTMLElement
  /**
   * The entries without their separators, so a position here can differ from the entry's number.
   */
  items: HTMLButtonElement[]
}

/**
 * The application menu in a strip above the page. The page begins below it, and finds its height
 * as `--menu-bar-height`.
 */
export class MenuBar {
  /**
   * The entry number counts separators too, as it is the position in the drawn menu's `entries`.
   */
  #chosen: (place: [menu: number, entry: number]) => void
  #bar = element('div', { className: 'menu-bar', role: 'menubar' })
  #menus: DrawnTitle[] = []
  /**
   * Index into `#menus`, or -1 while no menu is open.
   */
  #open = -1
  /** Where the keyboard was in the page. The mouse leaves it there. */
  #before: Element | null = null

  constructor(chosen: (place: [menu: number, entry: number]) => void) {
    this.#chosen = chosen
    this.#bar.setAttribute('aria-label', 'Application menu')
    surface()
    this.#followMouse()
    this.#followKeys()
    window.addEventListener('blur', () => this.#close())
  }

  set(menus: DrawnMenu[]) {
    // Must come before the new titles are stored, since `#open` still points into the old ones.
    this.#close()
    this.#menus = menus.map(drawTitle)
    this.#bar.replaceChildren(
      ...this.#menus.map(({ title, menu }) => element('div', {}, title, menu)),
    )
    surface().append(this.#bar)
    withRoot(({ style }) => {
      style.setProperty('--menu-bar-height', height)
      // The padding pushes the page below the bar, and `border-box` counts it into a height set on
      // the root instead of adding to it.
      style.setProperty('padding-top', height)
      style.setProperty('box-sizing', 'border-box')
    })
  }

  #followMouse() {
    onSurface<MouseEvent>(this.#bar, 'mousedown', (event, on) => {
      // Without this the press would move the focus to the button and take the keyboard from the
      // page.
      event.preventDefault()
      const index = this.#menus.findIndex(({ title }) => title === on)
      // With menu 1 open, a press on title 1 closes it and one on title 2 shows that instead. A
      // press on an entry gives -1 and changes nothing, so the menu is still there for the click.
      if (index === this.#open) this.#close()
      else if (index >= 0) this.#show(index)
    })
    onSurface(this.#bar, 'click', (_, on) => this.#choose(on))
    this.#bar.addEventListener('mouseover', ({ target }) => {
      const index = this.#menus.findIndex(({ title }) => title === target)
      // Moving over the titles switches menus only once one is open.
      if (this.#open >= 0 && index >= 0 && index !== this.#open) this.#show(index)
    })
    window.addEventListener('pointerdown', () => this.#close(), true)
  }

  #followKeys() {
    onSurface<KeyboardEvent>(this.#bar, 'keydown', (event) => {
      // A named key such as Enter or Alt matches no title, because `begins` takes single
      // characters only.
      const named = this.#menus.findIndex(({ title }) => begins(title, event.key))
      if (event.altKey && !isMac && named >= 0) this.#enter(named)
      else if (!this.#press(event.key)) return
      event.preventDefault()
    })
    // Alt counts only when nothing else was pressed with it.
    let isAltAlone = false
    window.addEventListener('pointerdown', () => (isAltAlone = false), true)
    window.addEventListener(
      'keydown',
      (event) => {
        // Set anew at each key: Alt then F leaves it false, so letting go of Alt does not move the
        // keyboard to the first title.
        isAltAlone = event.key === 'Alt' && !event.ctrlKey && !event.shiftKey && !isMac
        if (!this.#pressInPage(event)) return
        event.preventDefault()
        // Keeps a key that the menu has used from the window's later listeners and from the page.
        event.stopImmediatePropagation()
      },
      true,
    )
    window.addEventListener(
      'keyup',
      (event) => {
        if (event.key !== 'Alt' || !isAltAlone || this.#isCovered()) return
        event.preventDefault()
        this.#focus(this.#menus[0]?.title)
      },
      true,
    )
  }

  /** A key while the page has the keyboard; answers whether it was for the menu. */
  #pressInPage({ key, altKey, ctrlKey, shiftKey }: KeyboardEvent) {
    if (ctrlKey || shiftKey || this.#isCovered()) return false
    const named = this.#menus.findIndex(({ title }) => begins(title, key))
    if (altKey && !isMac && named >= 0) this.#enter(named)
    else if (key === 'F10') this.#focus(this.#menus[0]?.title)
    else if (this.#open >= 0 && key !== 'Alt') {
      // The mouse has opened it.
      this.#focus(this.#menus[this.#open]!.title)
      // With the title focused, the key acts as if the keyboard had been in the menu already:
      // ArrowDown goes to the first entry, Escape closes and gives the keyboard back.
      return this.#press(key)
    } else return false
    return true
  }

  /** A key while the menu has the keyboard. */
  #press(key: string) {
    // Answers false for a key it has no use for, such as F2, and the callers then leave the event
    // alone.
    const titles = this.#menus.map(({ title }) => title)
    const focused = surface().activeElement as HTMLButtonElement | null
    const inBar = titles.indexOf(focused!)
    // The open menu counts before the focused title, as the focus may be on one of its entries.
    const at = this.#open >= 0 ? this.#open : inBar
    const items = this.#menus[at]?.items ?? []
    // This is -1 while a title is focused. ArrowDown adds 1 and gets the first entry; ArrowUp
    // raises it to 0 before taking 1 away, and `at(-1)` is the last.
    const item = items.indexOf(focused!)

    if (key === 'Escape') {
      if (this.#open >= 0 && item >= 0) {
        // Not `#close`, which would send the keyboard back to the page; the first Escape only goes
        // up to the title.
        this.#hide()
        this.#focus(titles[at])
      } else this.#close()
    } else if (key === 'ArrowLeft' || key === 'ArrowRight') {
      // Adding the length keeps the number from going below zero: left from title 0 of 3 gives (0
      // - 1 + 3) % 3 = 2.
      const next = (at + (key === 'ArrowLeft' ? -1 : 1) + titles.length) % titles.length
      if (this.#open >= 0) this.#enter(next)
      else this.#focus(titles[next])
    } else if (inBar >= 0 && ['ArrowDown', 'Enter', ' '].includes(key)) this.#enter(at)
    else if (key === 'ArrowDown') this.#focus(items[(item + 1) % items.length])
    else if (key === 'ArrowUp') this.#focus(items.at(Math.max(item, 0) - 1))
    else if (key === 'Home') this.#focus(items[0])
    else if (key === 'End') this.#focus(items.at(-1))
    else if (key === 'Enter' || key === ' ') this.#choose(focused!)
    else if (key === 'Tab') this.#close()
    else if (key.length === 1) {
      const all = inBar >= 0 && this.#open < 0 ? titles : items
      // The search starts behind the focused button and then runs through the whole list, so
      // repeating a letter goes round all matches. Without a match the focus stays.
      const from = all.indexOf(focused!) + 1
      this.#focus([...all.slice(from), ...all].find((entry) => begins(entry, key)))
    } else return false
    return true
  }

  #choose(on: Element) {
    // The click may have hit the text or the key hint inside the button. A title is a button too,
    // but is in no `items` and ends at the check below.
    const button = on.closest('button')
    const menu = this.#menus.findIndex(({ items }) => items.includes(button!))
    if (menu < 0) return
    // Copying, say, must find the page as the user left it.
    this.#close()
    this.#chosen([menu, Number(button!.value)])
  }

  #enter(index: number) {
    // Shown first, because a hidden button cannot take the focus.
    this.#show(index)
    this.#focus(this.#menus[index]!.items[0])
  }

  #show(index: number) {
    // Keeps at most one menu open.
    this.#hide()
    const { title, menu } = this.#menus[index]!
    this.#open = index
    menu.hidden = false
    title.setAttribute('aria-expanded', 'true')
  }

  #hide() {
    // At -1 this finds nothing, so hiding twice does no harm.
    const open = this.#menus[this.#open]
    if (open) open.menu.hidden = true
    open?.title.setAttribute('aria-expanded', 'false')
    this.#open = -1
  }

  #close() {
    this.#hide()
    const before = this.#before
    // Forgotten at once, so that a later close, which any press in the page may cause, does not
    // move the focus again.
    this.#before = null
    if (before instanceof HTMLElement) before.focus({ preventScroll: true })
    else if (before) (surface().activeElement as HTMLElement | null)?.blur()
  }

  #focus(button: HTMLButtonElement | undefined) {
    // Noted only on the way in from the page; steps from one menu button to another keep the first
    // note.
    if (!surface().activeElement) this.#before = document.activeElement ?? document.body
    button?.focus()
  }

  /** A dialog lies over the page and the menu. */
  #isCovered() {
    return document.querySelector('dialog:modal') !== null
  }
}

function drawTitle({ text, entries }: DrawnMenu): DrawnTitle {
  const title = element('button', { className: 'menu-title', role: 'menuitem', tabIndex: -1 }, text)
  title.setAttribute('aria-haspopup', 'menu')
  title.setAttribute('aria-expanded', 'false')
  const menu = element('div', { className: 'menu', role: 'menu', hidden: true })
  menu.setAttribute('aria-label', text)
  const items: HTMLButtonElement[] = []
  // The index counts separators: for Cut, separator, Paste the buttons get the values 0 and 2.
  for (const [index, entry] of entries.entries()) {
    if (!entry) {
      menu.append(element('hr'))
      continue
    }
    const item = element(
      'button',
      { role: 'menuitem', tabIndex: -1, value: String(index) },
      element('span', {}, entry.text),
      entry.keys ? element('kbd', {}, entry.keys) : null,
    )
    items.push(item)
    menu.append(item)
  }
  return { title, menu, items }
}

/**
 * Compares without regard to case. An entry's text stands before its key hint, so the hint does
 * not decide the match.
 */
function begins(button: HTMLElement | undefined, letter: string) {
  return (
    letter.length === 1 && !!button?.textContent?.toLowerCase().startsWith(letter.toLowerCase())
  )
}
