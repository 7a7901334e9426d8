/*
 * Ties a MapRenderer, which lives outside React, to the component that owns the stage element. One
 * renderer exists per workspace; it starts from the saved camera, reports back selections,
 * closeness and the resting camera, and gets later views through show.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { rendererDiagnostics } from '../client/rendererDiagnostics.ts'
import { homeCamera } from './cameraStates.ts'
import { detailRatio } from './linkVisibility.ts'
import { MapRenderer, type MapView } from './MapRenderer.ts'
import { readSavedCamera, writeSavedCamera } from './mapStorage.ts'

/** Draws the view into the element that gets `stage`, from where the user last looked. */
export function useMapRenderer(
  view: MapView,
  workspaceId: string,
  onSelect: (documentId: string) => void,
) {
  const stage = useRef<HTMLDivElement>(null)
  const renderer = useRef<MapRenderer>(null)
  const [canDraw, setCanDraw] = useState(true)
  const [isClose, setIsClose] = useState(false)
  // Effect events read the latest view and callback without being dependencies, so a new view or
  // onSelect doesn't rebuild the renderer.
  const firstView = useEffectEvent(() => view)
  const select = useEffectEvent(onSelect)

  useEffect(() => {
    const camera = readSavedCamera(workspaceId) ?? homeCamera
    setIsClose(camera.ratio <= detailRatio)
    try {
      renderer.current = new MapRenderer(stage.current!, firstView(), camera, {
        onSelect: (id) => select(id),
        onDetailChange: setIsClose,
        onCameraRest: (state) => writeSavedCamera(workspaceId, state),
      })
    } catch (error) {
      // The usual reason is a window without access to the graphics card.
      rendererDiagnostics.capture('renderer.recovery', error)
      setCanDraw(false)
    }
    return () => {
      // Optional, since the constructor may have thrown and left nothing to close.
      renderer.current?.close()
      renderer.current = null
    }
  }, [workspaceId])

  // Must stay below the effect that creates the renderer: effects run in order, and on mount this
  // one needs it.
  useEffect(() => renderer.current?.show(view), [view])
  return { stage, renderer, canDraw, isClose }
}
