import { animate } from './animate.ts'
import {
  type CameraState,
  type Pixel,
  panCamera,
  type Viewport,
  zoomCamera,
} from './cameraStates.ts'

/** Moves the camera, at once or over a time. Whoever holds it stops it in the end. */
export class CameraMover {
  viewport: Viewport = { width: 1, height: 1 }
  #state: CameraState
  /** Where the running movement ends. */
  #target: CameraState
  #onMove: (state: CameraState) => void
  #stopMoving = () => {}

  constructor(state: CameraState, onMove: (state: CameraState) => void) {
    this.#state = state
    this.#target = state
    this.#onMove = onMove
  }

  get state() {
    return this.#state
  }

  moveTo(target: CameraState, duration: number) {
    this.stop()
    this.#target = target
    const from = this.#state
    this.#stopMoving = animate(duration, (part) => {
      const between = (a: number, b: number) => a + (b - a) * part
      this.#state = {
        x: between(from.x, target.x),
        y: between(from.y, target.y),
        ratio: between(from.ratio, target.ratio),
      }
      this.#onMove(this.#state)
    })
  }

  /** Adds to a zoom that still runs, as when a wheel is turned on. */
  zoom(factor: number, duration: number, at?: Pixel) {
    this.moveTo(zoomCamera(this.#target, this.viewport, factor, at), duration)
  }

  /** Adds to a movement that still runs, except for a hand that takes hold of the map. */
  pan(by: Pixel, duration: number) {
    const from = duration > 0 ? this.#target : this.#state
    this.moveTo(panCamera(from, this.viewport, by), duration)
  }

  stop() {
    this.#stopMoving()
    this.#target = this.#state
  }
}
