/*
 * Shows a dialog for opening files, choosing folders or naming a new file, and resolves to the
 * chosen paths. The page does not read the disk itself: the questions handed to the constructor
 * list folders, check a target and create folders. Opening a folder stores it and redraws the
 * list, and the list reports each change of choice back, which sets the note and the main button.
 * Accepting goes through one place, which returns the paths, opens a folder or first asks about
 * replacing a file.
 */
import { element } from './element.ts'
import { FolderList } from './FolderList.ts'
import { icon } from './icon.ts'
import type { FileDialogOptions, FileQuestions, Folder, FolderEntry, Place } from './pageTasks.ts'
import { showDialog } from './showDialog.ts'
import { onSurface } from './surface.ts'

const usualButtons = { files: 'Open', folders: 'Choose folder', target: 'Save' }

/** Lets the user choose files or folders, or the place of a new one. */
export class FileDialog {
  #options: FileDialogOptions
  #ask: FileQuestions
  #folder!: Folder
  /**
   * Stays null unless #close sets it, so a dialog that is closed in another way counts as
   * cancelled.
   */
  #answer: string[] | null = null
  /** The file that the next press may replace. */
  #replaced: string | undefined

  #list: FolderList
  #name = element('input', { id: 'name', spellcheck: false })
  #parents = element('ol')
  #places = element('ul', { className: 'places' })
  #newFolder = element('button', { type: 'button', className: 'plain-button' }, icon('newFolder'))
  #hidden = element('input', { type: 'checkbox' })
  #filter = element('select')
  #note = element('div', { className: 'note', role: 'status' })
  #cancel = element('button', { type: 'button' }, 'Cancel')
  #accept = element('button', { className: 'primary' })
  #dialog = element('dialog', { className: 'files' })

  constructor(options: FileDialogOptions, ask: FileQuestions) {
    this.#options = options
    this.#ask = ask
    this.#list = new FolderList({
      multiple: options.multiple,
      changed: () => this.#choiceChanged(),
      opened: (folder) => this.#open(folder.path),
      accepted: () => this.#finish(),
      // The path row is taken to end with the shown folder itself, so the last but one is the
      // folder above. At the top there is none, and #open ignores the undefined path.
      up: () => this.#open(this.#folder.parents.at(-2)?.path),
    })
    this.#draw()
    this.#listen()
  }

  /** The chosen paths; null: cancelled. */
  async show() {
    // Must come before the dialog is shown: the other methods read #folder, which has no value
    // until the first listing is back.
    await this.#open(this.#options.folder)
    const closed = showDialog(this.#dialog)
    if (this.#options.choose === 'target') selectStem(this.#name)
    else this.#list.element.focus()
    await closed
    return this.#answer
  }

  #draw() {
    const { title, choose, canCreateFolders, filters, places, name } = this.#options
    // Setting the value from code raises no input event, so #choiceChanged does not run because of
    // it.
    this.#name.value = name
    this.#newFolder.append('New folder')
    this.#newFolder.hidden = !canCreateFolders
    this.#parents.setAttribute('aria-label', 'Folder')
    this.#places.setAttribute('aria-label', 'Places')
    this.#places.append(
      ...places.map((place) => element('li', {}, pathButton(place, icon('folder')))),
    )
    this.#filter.setAttribute('aria-label', 'Kind of file')
    // A single filter leaves nothing to choose, but it still applies, because the hidden select
    // keeps its first option selected.
    this.#filter.hidden = filters.length < 2
    this.#filter.append(...filters.map((filter) => element('option', {}, filter.name)))

    const label = element('label', { htmlFor: 'name' }, 'Name')
    const nameRow = element('div', { className: 'name-row' }, label, this.#name)
    nameRow.hidden = choose !== 'target'
    const actions = element('div', { className: 'actions' }, this.#cancel, this.#accept)
    const form = element(
      'form',
      { method: 'dialog' },
      element('header', {}, element('h1', { id: 'title' }, title), nameRow),
      element('div', { className: 'path' }, this.#parents, this.#newFolder),
      element('div', { className: 'browse' }, this.#places, this.#list.element),
      element(
        'footer',
        {},
        element('label', {}, this.#hidden, 'Hidden files'),
        this.#filter,
        this.#note,
        actions,
      ),
    )
    this.#dialog.append(form)
  }

  #listen() {
    onSurface(this.#dialog, 'click', (_, on) => {
      const button = on.closest('button')
      // Buttons for places and parents carry their path as value, and the others have an empty
      // one. The main button is not handled here, since it submits the form.
      if (button?.value) this.#open(button.value)
      else if (button === this.#newFolder) this.#createFolder()
      else if (button === this.#cancel) this.#dialog.close()
    })
    this.#hidden.addEventListener('change', () => this.#showEntries())
    this.#filter.addEventListener('change', () => this.#showEntries())
    this.#name.addEventListener('input', () => this.#choiceChanged())
    this.#dialog.addEventListener('submit', (event) => {
      // A form with the method "dialog" would close the dialog at once. #finish has to decide
      // first, as it may open a folder or ask about replacing instead.
      event.preventDefault()
      this.#finish()
    })
  }

  async #open(path: string | undefined) {
    if (!path) return
    const folder = await this.#ask.listFolder(path)
    // The first folder may be gone, and then there is nothing to stay in.
    if (folder.problem && this.#folder) return this.#say(folder.problem, 'problem')
    this.#folder = folder
    this.#parents.replaceChildren(
      ...folder.parents.map((parent) => element('li', {}, pathButton(parent))),
    )
    for (const button of this.#places.querySelectorAll('button')) {
      button.setAttribute('aria-current', String(button.value === folder.path))
    }
    // Also clears the old choice: the list reports this as a change, which resets the note and the
    // main button for the new folder.
    this.#showEntries()
  }

  #showEntries() {
    const { choose } = this.#options
    const { entries, problem } = this.#folder
    // Folders pass whatever the filter says, so that the user can walk through them. With the
    // extension "png", "a.PNG" is shown and "a.txt" is not.
    const isShown = (entry: FolderEntry) =>
      (this.#hidden.checked || !entry.isHidden) &&
      (entry.isFolder || (choose !== 'folders' && this.#hasKind(entry.name)))
    const emptyText = choose === 'folders' ? 'No folders in here.' : 'Nothing to choose in here.'
    this.#list.show(entries.filter(isShown), problem ?? emptyText)
  }

  /**
   * Runs after each redraw, each choice in the list and each edit of the name. It therefore also
   * takes back a pending question about replacing, so that an agreement given for one name can't
   * count for another.
   */
  #choiceChanged() {
    const { choose, button } = this.#options
    // A folder among files is there to be opened.
    const chosen = this.#list.chosen.filter((entry) => choose === 'folders' || !entry.isFolder)
    const [only] = chosen
    this.#replaced = undefined
    this.#accept.textContent = button ?? usualButtons[choose]
    // A chosen folder enables the button among files too, because pressing it then opens the
    // folder. When choosing folders, no choice is needed, as the shown folder is the answer then.
    this.#accept.disabled = choose === 'files' && this.#list.chosen.length === 0
    if (choose === 'target') this.#say('')
    else if (chosen.length > 1) this.#say(`${chosen.length} selected`)
    else this.#say(only?.name ?? (choose === 'folders' ? this.#folder.name : ''))
  }

  /**
   * Serves the main button, Enter and a double click alike. Among files, folders in a mixed choice
   * are dropped: two files and a folder give two paths, and a folder alone is opened instead.
   */
  #finish() {
    const { choose } = this.#options
    const { chosen } = this.#list
    const files = chosen.filter((entry) => !entry.isFolder)
    if (choose === 'target') return this.#save()
    if (choose === 'folders') this.#close(chosen.length > 0 ? chosen : [this.#folder])
    else if (files.length > 0) this.#close(files)
    else this.#open(chosen[0]?.path)
  }

  /**
   * An existing file takes two presses. If "plan.txt" is there, the first press stores its path
   * and turns the button into "Replace"; the second finds the same path and closes with it. An
   * edit of the name in between clears the stored path, and the question comes again. A name that
   * belongs to a folder opens that folder.
   */
  async #save() {
    const name = this.#wholeName()
    const target = await this.#ask.findTarget({ folder: this.#folder.path, name })
    if (target.problem) return this.#say(target.problem, 'problem')
    if (target.existing === 'folder') return this.#open(target.path)
    if (target.existing === 'file' && this.#replaced !== target.path) {
      this.#say(`“${name}” is already here. Replace it?`, 'problem')
      this.#accept.textContent = 'Replace'
      this.#replaced = target.path
      return
    }
    this.#close([target])
  }

  #close(answer: { path: string }[]) {
    this.#answer = answer.map(({ path }) => path)
    this.#dialog.close()
  }

  async #createFolder() {
    const name = await this.#list.askName('New folder')
    // Asking for the name may have removed the text for an empty folder, so giving up redraws the
    // entries to bring it back.
    if (name === null) return this.#showEntries()
    const created = await this.#ask.createFolder({ folder: this.#folder.path, name })
    // Without a path for the new folder, the present one is listed again. The problem is told
    // after this, because opening a folder writes its own note and would wipe it out.
    await this.#open(created.path ?? this.#folder.path)
    if (created.problem) this.#say(created.problem, 'problem')
    this.#list.element.focus()
  }

  /**
   * Adds the first extension of the selected filter when the name has none of them. With "txt",
   * "notes" becomes "notes.txt" and "notes.TXT" stays as it is. An empty name is left empty for
   * findTarget to judge.
   */
  #wholeName() {
    const name = this.#name.value.trim()
    const [extension] = this.#extensions()
    return name === '' || extension === undefined || this.#hasKind(name)
      ? name
      : `${name}.${extension}`
  }

  #hasKind(name: string) {
    const extensions = this.#extensions()
    const lower = name.toLowerCase()
    return (
      extensions.length === 0 || extensions.some((end) => lower.endsWith(`.${end.toLowerCase()}`))
    )
  }

  #extensions() {
    // Without filters the selected index is -1, which finds nothing; the empty list then makes
    // #hasKind accept any name.
    return this.#options.filters[this.#filter.selectedIndex]?.extensions ?? []
  }

  #say(text: string, kind = '') {
    this.#note.className = `note ${kind}`
    this.#note.textContent = text
    this.#note.title = text
  }
}

function pathButton(place: Place, sign?: Element) {
  const { name, path } = place
  return element('button', { type: 'button', value: path, title: path }, sign, name)
}

/** Ready to type another name over the old one, before its extension. */
function selectStem(name: HTMLInputElement) {
  // "report.txt" selects "report", and "archive.tar.gz" selects "archive.tar". A dot at the very
  // start begins no extension, so ".profile" is selected whole.
  const dot = name.value.lastIndexOf('.')
  name.focus()
  name.setSelectionRange(0, dot > 0 ? dot : name.value.length)
}
