/*
 * Checks the camera functions by where map points land in a window of 1200 by 800 pixels. pixelOf
 * does the conversion through projectCamera, so moving, zooming and fitting are judged by what the
 * user would see rather than by the camera's own numbers.
 */
import { expect, test } from 'vitest'
import {
  fitCameraToNodes,
  homeCamera,
  panCamera,
  projectCamera,
  zoomCamera,
} from './cameraStates.ts'

const viewport = { width: 1200, height: 800 }
/**
 * Upwards is positive on the map but negative in pixels, hence the minus for y.
 */
const pixelOf = (camera: typeof homeCamera, x: number, y: number) => {
  const { scale, origin } = projectCamera(camera, viewport)
  return { x: origin.x + x * scale, y: origin.y - y * scale }
}

test('the map begins with its heart in the middle, and follows the pointer', () => {
  expect(pixelOf(homeCamera, 0, 0)).toEqual({ x: 600, y: 400 })
  const moved = pixelOf(panCamera(homeCamera, viewport, { x: 30, y: -20 }), 0, 0)
  expect(moved.x).toBeCloseTo(630)
  expect(moved.y).toBeCloseTo(380)
})

test('zooming keeps the place under the pointer, up to a limit', () => {
  const at = { x: 900, y: 250 }
  const { scale, origin } = projectCamera(homeCamera, viewport)
  const place = [(at.x - origin.x) / scale, (origin.y - at.y) / scale] as const
  // The home camera has ratio 1, so the new ratio equals the factor, except for the last one,
  // which stops at 0.07.
  for (const factor of [0.5, 2, 0.0001]) {
    const camera = zoomCamera(homeCamera, viewport, factor, at)
    expect(camera.ratio).toBeCloseTo(Math.max(0.07, factor))
    const pixel = pixelOf(camera, ...place)
    expect(pixel.x).toBeCloseTo(at.x)
    expect(pixel.y).toBeCloseTo(at.y)
  }
})

test('documents are brought into view with some air around them', () => {
  expect(fitCameraToNodes([], viewport)).toBeUndefined()
  // A single place has no extent to fill the window with, so a fixed ratio applies.
  expect(fitCameraToNodes([{ x: 1, y: 1 }], viewport)).toMatchObject({ ratio: 0.16 })
  const corners = [
    { x: -1, y: 0.2 },
    { x: -0.4, y: 0.5 },
  ]
  const camera = fitCameraToNodes(corners, viewport)!
  const [left, right] = corners.map(({ x, y }) => pixelOf(camera, x, y))
  expect((left!.x + right!.x) / 2).toBeCloseTo(600)
  expect((left!.y + right!.y) / 2).toBeCloseTo(400)
  // Width decides here: 0.6 over 1200 pixels is more than 0.3 over 800.
  expect((right!.x - left!.x) / viewport.width).toBeCloseTo(1 / 1.38)

  // Below words that cover the top.
  const lower = fitCameraToNodes(corners, viewport, 100)!
  // With 100 of 800 pixels covered, the free part runs from 100 to 800 and has its middle at 450.
  const heights = corners.map(({ x, y }) => pixelOf(lower, x, y).y)
  expect((heights[0]! + heights[1]!) / 2).toBeCloseTo(450)
})

test('the map can only be moved as far as there is something to see', () => {
  // Dragging far right and down takes the camera to the upper left corner of its bounds, which
  // then stands in the middle of the window.
  const lost = panCamera(homeCamera, viewport, { x: 1e6, y: 1e6 })
  expect(pixelOf(lost, -1.9, 1.58)).toEqual({ x: 600, y: 400 })
})
