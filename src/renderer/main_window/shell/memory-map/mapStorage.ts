/*
 * Keeps the map's camera and link mode in localStorage, each under a key of its own per workspace.
 * What is read gets checked before use, and both writers share one helper that swallows errors.
 */
import * as z from 'zod'
import { boundedCamera, type CameraState } from './cameraStates.ts'
import type { MemoryMapLinkMode } from './linkVisibility.ts'

// The map works without its storage: whatever can't be read or written is as if it were not there.

const cameraSchema = z.object({
  x: z.number(),
  y: z.number(),
  ratio: z.number(),
  angle: z.number(),
})

const cameraKey = (workspaceId: string) => `tav.explorer.camera.v1:${workspaceId}`
const linksKey = (workspaceId: string) => `tav.explorer.links.v1:${workspaceId}`

export function readSavedCamera(workspaceId: string): CameraState | undefined {
  try {
    const text = localStorage.getItem(cameraKey(workspaceId)) ?? ''
    // The schema throws on a missing or non-number field, so a damaged entry ends in the catch
    // like unreadable JSON.
    return boundedCamera(cameraSchema.parse(JSON.parse(text)))
  } catch {
    return undefined
  }
}

export function writeSavedCamera(workspaceId: string, camera: CameraState) {
  // The angle is stored as 0, so a turned map isn't turned at the next visit.
  write(cameraKey(workspaceId), JSON.stringify({ ...camera, angle: 0 }))
}

export function readLinkMode(workspaceId: string) {
  try {
    return normalizeLinkMode(localStorage.getItem(linksKey(workspaceId)))
  } catch {
    return 'auto'
  }
}

export function writeLinkMode(workspaceId: string, mode: MemoryMapLinkMode) {
  write(linksKey(workspaceId), mode)
}

function normalizeLinkMode(mode: string | null): MemoryMapLinkMode {
  // A missing entry (null) and an unknown word both become 'auto'.
  return mode === 'selected' || mode === 'all' || mode === 'off' ? mode : 'auto'
}

function write(key: string, value: string) {
  try {
    localStorage.setItem(key, value)
  } catch {}
}
