/*
 * Runs a plain page with two faces: a form to create or open a workspace, and a summary of the one
 * that is open. It first fills the form and draws the current state, then attaches the listeners.
 * Buttons go through `attempt`, which runs the work, draws the workspace again and shows what
 * failed. Menu events take another way and put a title and a text into one shared dialog.
 */
import type {} from '../../bridge/bridge.ts'
import { defaultCommunicationStyle } from '../../shared/records/defaultCommunicationStyle.ts'

const { tav } = window
/**
 * The cast hides a null: an id that isn't in the page fails at its first use, so ids here and in
 * the page must change together.
 */
const find = <T extends HTMLElement>(id: string) => document.getElementById(id) as T
const place = find<HTMLInputElement>('place')
const executiveName = find<HTMLInputElement>('name')

// Awaited at the top level, so the suggested values are in the fields before a listener can submit
// them.
await tav.invoke('app.info', {}).then((application) => {
  place.value = application.defaultWorkspacePath
  executiveName.value = application.suggestedExecutiveName ?? ''
})
await showWorkspace()
// The first drawing is asked for by hand; later ones follow these events and each successful
// `attempt`.
tav.onWorkspaceEvent(showWorkspace)

find('choose').addEventListener('click', () =>
  attempt(async () => {
    const { path } = await tav.invoke('workspace.choose', { mode: 'create' })
    // Without a path the field keeps what it had.
    if (path) place.value = path
  }),
)

for (const button of document.querySelectorAll('.existing')) {
  button.addEventListener('click', () => attempt(openExisting))
}

find('create').addEventListener('submit', (event) => {
  // The browser would otherwise send the form itself and load the page anew.
  event.preventDefault()
  attempt(() =>
    tav.invoke('workspace.create', {
      path: place.value,
      personalization: {
        executiveName: executiveName.value,
        tavrinName: 'Tavrin',
        timezone: 'system',
        communication: defaultCommunicationStyle,
        storageClassification: 'local',
      },
    }),
  )
})

tav.onApplicationInformationOpen(({ view, about }) => {
  const version = `Version ${about.applicationVersion}`
  if (view === 'about') showInformation(about.applicationName, version)
  else showInformation('Release notes', `${version} is the first one.`)
})
tav.onSetupOpen(() => showUnavailable('Setup'))
tav.onFeedbackOpen(() => showUnavailable('Feedback'))
tav.onAnnouncementsOpen(() => showUnavailable('Announcements'))
tav.onDiagnosticsOpen(() => showUnavailable('Diagnostics'))
tav.onLegalOpen((document) =>
  showUnavailable(document === 'terms' ? 'Terms of Use' : 'Privacy Policy'),
)

async function showWorkspace() {
  const { path, manifest } = await tav.invoke('workspace.current', {})
  // Memories are asked for just when a workspace is open, and the texts are filled before the
  // section is shown below.
  if (manifest) {
    const { length } = await tav.invoke('memory.list', {})
    find('summary').textContent =
      `Your workspace is open, with ${length} ${length === 1 ? 'memory' : 'memories'}.`
    find('folder').textContent = path
  }
  find('open').hidden = !manifest
  find('closed').hidden = manifest !== null
}

async function openExisting() {
  const { path } = await tav.invoke('workspace.choose', { mode: 'open' })
  // Choosing nothing is no failure, so nothing is told.
  if (!path) return
  const found = await tav.invoke('workspace.checkLocation', { path })
  // Thrown to reach `attempt`, which shows the text; the manifest read next belongs to an existing
  // workspace.
  if (found.state !== 'existing') throw new Error('This folder holds no workspace.')
  await tav.invoke('workspace.open', { path, workspaceId: found.manifest.workspaceId })
}

/** Does what a press asks for, one thing at a time, and says what went wrong. */
async function attempt(work: () => Promise<unknown>) {
  const [main] = document.getElementsByTagName('main')
  find('problem').textContent = ''
  // An inert `main` takes neither clicks nor focus, which keeps a second press in it from starting
  // beside the first.
  main!.inert = true
  try {
    await work()
    // Inside the `try`, so a failure to draw is told like one of the work.
    await showWorkspace()
  } catch (error) {
    find('problem').textContent = describe(error)
  } finally {
    main!.inert = false
  }
}

function describe(error: unknown) {
  const { message } = error as Error
  // The system's own words, which name a file that the user has never seen.
  if (/\bE[A-Z]{3,}: /.test(message)) return 'Tavrin cannot use this folder. Choose another one.'
  try {
    // The message may carry JSON behind other words: from `Call failed: {"message":"Full"}` the
    // cut leaves the object, and the page says "Full". Text that doesn't parse is shown whole.
    return JSON.parse(message.slice(message.indexOf('{'))).message
  } catch {
    return message
  }
}

function showUnavailable(title: string) {
  showInformation(title, 'This view comes with a later version.')
}

function showInformation(title: string, text: string) {
  const dialog = find<HTMLDialogElement>('information')
  dialog.querySelector('h2')!.textContent = title
  dialog.querySelector('p')!.textContent = text
  // An open dialog just gets the new text, without a second `showModal`.
  if (!dialog.open) dialog.showModal()
}
