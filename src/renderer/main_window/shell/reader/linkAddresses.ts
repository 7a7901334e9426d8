const memoryAddress = '#tav-memory='
const libraryAddress = '#tav-library='

/** The address inside the window that a wikilink to this target gets. */
export function linkAddress(target: string) {
  return target.startsWith('library:')
    ? libraryAddress + encodeURIComponent(target.slice('library:'.length))
    : memoryAddress + encodeURIComponent(target)
}

/** What an address stands for, when it is one of those that wikilinks get. */
export function readLinkAddress(address: string) {
  if (address.startsWith(memoryAddress))
    return { memory: decode(address.slice(memoryAddress.length)) }
  if (address.startsWith(libraryAddress))
    return { library: decode(address.slice(libraryAddress.length)) }
  return {}
}

function decode(text: string) {
  try {
    return decodeURIComponent(text)
  } catch {
    return text
  }
}
