/** An id as a file name. That of a workspace comes from its folder, which anybody may have made. */
export function fileNameFor(id: string) {
  return id.replace(/[^A-Za-z0-9._-]|^\.+$/g, '_').slice(0, 200)
}
