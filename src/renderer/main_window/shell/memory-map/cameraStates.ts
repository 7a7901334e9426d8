import { framingBox } from './mapLayout.ts'

/** Where the user looks: the middle, as a part of the framing box, and how far away. */
export interface CameraState {
  x: number
  y: number
  /** 1 shows the whole framing box, less is closer. */
  ratio: number
}

export interface Viewport {
  width: number
  height: number
}

export interface Pixel {
  x: number
  y: number
}

/** The whole map, with the instructions in the middle. */
export const homeCamera: CameraState = { ratio: 1, x: 0.5, y: 0.5 }

const closest = 0.07
const widest = 6
/** Pixels around the framing box, for what is written beside the map. */
const margin = 44
/** Around documents that are brought into view. */
const air = 1.38

const [left, right] = framingBox.x
const [bottom, top] = framingBox.y
const unit = Math.max(right - left, top - bottom)

/** How map units become pixels for this camera. */
export function projectCamera({ x, y, ratio }: CameraState, { width, height }: Viewport) {
  const scale = homeScale({ width, height }) / ratio
  const middle = { x: (left + right) / 2, y: (bottom + top) / 2 }
  return {
    scale,
    origin: {
      x: width / 2 - (middle.x + (x - 0.5) * unit) * scale,
      y: height / 2 + (middle.y + (y - 0.5) * unit) * scale,
    },
  }
}

/** Closer or further away, with the same place under the pointer. */
export function zoomCamera(
  { x, y, ratio }: CameraState,
  viewport: Viewport,
  factor: number,
  at: Pixel = { x: viewport.width / 2, y: viewport.height / 2 },
): CameraState {
  const next = boundedCamera({ x, y, ratio: ratio * factor }).ratio
  const moved = (ratio - next) / homeScale(viewport) / unit
  return boundedCamera({
    ratio: next,
    x: x + (at.x - viewport.width / 2) * moved,
    y: y - (at.y - viewport.height / 2) * moved,
  })
}

/** The map follows the pointer by so many pixels. */
export function panCamera(camera: CameraState, viewport: Viewport, by: Pixel): CameraState {
  const part = camera.ratio / homeScale(viewport) / unit
  return boundedCamera({ ...camera, x: camera.x - by.x * part, y: camera.y + by.y * part })
}

/** The camera that shows all these places, below what covers the top by so many pixels. */
export function fitCameraToNodes(
  places: { x: number; y: number }[],
  viewport: Viewport,
  covered = 0,
): CameraState | undefined {
  const height = viewport.height - covered
  if (places.length === 0 || viewport.width <= 0 || height <= 0) return undefined
  const x = extent(places.map((place) => place.x))
  const y = extent(places.map((place) => place.y))
  const fill = Math.max(x.size / viewport.width, y.size / height)
  const camera = boundedCamera({
    ratio: fill > 0 ? fill * homeScale(viewport) * air : 0.16,
    x: 0.5 + (x.middle - (left + right) / 2) / unit,
    y: 0.5 + (y.middle - (bottom + top) / 2) / unit,
  })
  return panCamera(camera, viewport, { x: 0, y: covered / 2 })
}

/** Neither too close nor too far away, and never so far aside that the map is out of sight. */
export function boundedCamera({ x, y, ratio }: CameraState): CameraState {
  const within = (value: number, low: number, high: number) => Math.min(high, Math.max(low, value))
  const [width, height] = [(right - left) / unit / 2, (top - bottom) / unit / 2]
  return {
    x: within(x, 0.5 - width, 0.5 + width),
    y: within(y, 0.5 - height, 0.5 + height),
    ratio: within(ratio, closest, widest),
  }
}

function homeScale({ width, height }: Viewport) {
  return Math.max(
    1,
    Math.min((width - 2 * margin) / (right - left), (height - 2 * margin) / (top - bottom)),
  )
}

function extent(values: number[]) {
  const low = values.reduce((a, b) => Math.min(a, b))
  const high = values.reduce((a, b) => Math.max(a, b))
  return { middle: (low + high) / 2, size: high - low }
}
