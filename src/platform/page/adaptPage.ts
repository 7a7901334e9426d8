/**
 * Leads what a web page would ask of its browser to the layer. The browser side sends this
 * function's source text into the page's own world, so it must use nothing outside itself.
 */
export function adaptPage() {
  // The browser's own ways to load data refuse the scheme; the same path of the page works.
  const loadable = (url: string | URL) =>
    String(url).startsWith('tav-preview:') ? `${location.origin}/${url}` : url
  const { fetch } = window
  window.fetch = (input, init) => {
    if (!(input instanceof Request)) return fetch(loadable(input), init)
    const url = loadable(input.url)
    return fetch(url === input.url ? input : new Request(url, input), init)
  }
  const open = XMLHttpRequest.prototype.open as (...values: unknown[]) => void
  XMLHttpRequest.prototype.open = function (method: string, url: string | URL, ...rest: unknown[]) {
    open.call(this, method, loadable(url), ...(rest.length > 0 ? rest : [true]))
  }

  // The main process decides what becomes of the address; no window ever opens here.
  window.open = (url = '') => {
    const detail = new URL(url, document.baseURI).href
    window.dispatchEvent(new CustomEvent('desktop-open', { detail }))
    return null
  }

  // The browser refuses by itself; a yes of the main process makes it grant the next call.
  const { mediaDevices } = navigator
  const getUserMedia = mediaDevices.getUserMedia.bind(mediaDevices)
  mediaDevices.getUserMedia = async (constraints = {}) => {
    const wanted = (['audio', 'video'] as const).filter((type) => constraints[type])
    const detail = JSON.stringify(wanted)
    await new Promise((resolve) => {
      window.addEventListener('desktop-media-answer', resolve, { once: true })
      window.dispatchEvent(new CustomEvent('desktop-media', { detail }))
    })
    const end = () => window.dispatchEvent(new CustomEvent('desktop-media-end'))
    const stream = await getUserMedia(constraints).catch((error) => {
      end()
      throw error
    })
    const tracks = stream.getTracks()
    const ended = () => {
      if (tracks.every((track) => track.readyState === 'ended')) end()
    }
    for (const track of tracks) {
      track.addEventListener('ended', ended)
      track.stop = () => {
        MediaStreamTrack.prototype.stop.call(track)
        ended()
      }
    }
    return stream
  }
}
