import type {
  ActivityState,
  ClipboardImage,
  FileFilter,
  MessageDialogOptions,
  ResizeOptions,
  StandardMenuAction,
} from '../Desktop.ts'

/** What the layer's half in the page tells the main process. */
export interface PageNotices {
  state: { visible: boolean; focused: boolean }
  /** The page wants something opened in a window of its own. */
  newWindow: string
  /** The places of a menu and its entry, as the main process gave them. */
  menuEntry: [menu: number, entry: number]
  menuKey: StandardMenuAction
  resized: null
}

/** What the main process has done in the page. */
export interface PageTasks {
  setMenu(menus: DrawnMenu[]): void
  /** The dialog that comes next has the window for itself. */
  standAlone(): void
  askMessage(options: MessageDialogOptions): Promise<number>
  askFiles(options: FileDialogOptions): Promise<string[] | null>
  copyText(text: string): void
  /** The images of the last paste. */
  pastedImages(): Promise<EncodedImage[]>
  activityState(idleSeconds: number): Promise<ActivityState>
  resizeImage(given: { address: string; options: ResizeOptions }): Promise<ResizedPicture | null>
}

/** What the layer's half in the page asks of the main process. */
export interface PageQuestions extends FileQuestions {
  /** The page wants a microphone or a camera, or with none of them has finished. */
  allowMedia(types: ('audio' | 'video')[]): Promise<void>
}

/** What a file dialog asks. */
export interface FileQuestions {
  listFolder(path: string): Promise<Folder>
  createFolder(place: {
    folder: string
    name: string
  }): Promise<{ path?: string; problem?: string }>
  /** What stands where a file is to be saved. */
  findTarget(place: { folder: string; name: string }): Promise<SaveTarget>
}

export interface EncodedImage extends Pick<ClipboardImage, 'mediaType'> {
  base64: string
}

export interface ResizedPicture {
  width: number
  height: number
  base64: string
}

export interface DrawnMenu {
  text: string
  /** Null is a separator. */
  entries: ({ text: string; keys?: string } | null)[]
}

export interface FileDialogOptions {
  title: string
  /** A target is the place of something that is still to be written. */
  choose: 'files' | 'folders' | 'target'
  multiple: boolean
  canCreateFolders: boolean
  /** Where to begin, and the name to save under. */
  folder: string
  name: string
  button?: string
  filters: FileFilter[]
  places: Place[]
}

export interface Place {
  name: string
  path: string
}

export interface Folder extends Place {
  /** From the top to this folder itself. */
  parents: Place[]
  entries: FolderEntry[]
  problem?: string
}

export interface FolderEntry extends Place {
  isFolder: boolean
  isHidden: boolean
  size: number
  /** Milliseconds since the epoch. */
  changed: number
}

interface SaveTarget {
  path: string
  existing: 'file' | 'folder' | null
  problem?: string
}
