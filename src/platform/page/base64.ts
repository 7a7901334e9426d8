/**
 * Lets the browser encode the data as a data URL and keeps what follows the comma; a failed read
 * rejects.
 */
export async function toBase64(data: Blob) {
  const reader = new FileReader()
  await new Promise((resolve, reject) => {
    reader.onload = resolve
    reader.onerror = () => reject(reader.error)
    reader.readAsDataURL(data)
  })
  const url = reader.result as string
  return url.slice(url.indexOf(',') + 1)
}
