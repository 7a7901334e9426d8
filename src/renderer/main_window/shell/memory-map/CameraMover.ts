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
  #frame = 0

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
    const started = performance.now()
    const step = () => {
      const time = duration > 0 ? Math.min(1, (performance.now() - started) / duration) : 1
      const part = 1 - (1 - time) ** 3
      const between = (a: number, b: number) => a + (b - a) * part
      this.#state = {
        x: between(from.x, target.x),
        y: between(from.y, target.y),
        ratio: between(from.ratio, target.ratio),
      }
      if (time < 1) this.#frame = requestAnimationFrame(step)
      this.#onMove(this.#state)
    }
    step()
  }

  /** Adds to a zoom that still runs, as when a wheel is turned on. */
  zoom(factor: number, duration: number, at?: Pixel) {
    this.moveTo(zoomCamera(this.#target, this.viewport, factor, at), duration)
  }

  pan(by: Pixel, duration = 0) {
    this.moveTo(panCamera(this.#state, this.viewport, by), duration)
  }

  stop() {
    cancelAnimationFrame(this.#frame)
    this.#target = this.#state
  }
}
