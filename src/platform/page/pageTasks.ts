/** What the layer's half in the page tells the main process. */
export interface PageNotices {
  state: { visible: boolean; focused: boolean }
  /** The page wants something opened in a window of its own. */
  newWindow: string
  reload: null
}

/** What the main process has done in the page. */
// biome-ignore lint/suspicious/noEmptyInterface: filled below
export interface PageTasks {}
