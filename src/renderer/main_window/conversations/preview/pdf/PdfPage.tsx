/*
 * Draws one page of an open PDF on a canvas that fits the width of its stage. The width is
 * measured by an observer and starts at 0, so the first drawing waits for a measurement. A change
 * of document, page, zoom, rotation or width cancels the drawing under way and starts another. The
 * finished canvas is put into the stage by hand, which is why React is given no children for it.
 */
import type { PDFDocumentProxy } from 'pdfjs-dist'
import { useEffect, useRef, useState } from 'react'
import { ScrollArea } from '../../../shell/elements/ScrollArea.tsx'
import { DocumentPreviewStatus } from '../DocumentPreviewStatus.tsx'
import styles from './PdfPreview.module.css'

/** A page that is small itself must not become a poster. */
const largestFit = 2.25
/**
 * Caps the canvas pixels per CSS pixel, since the memory of a canvas grows with the square of this
 * ratio.
 */
const sharpest = 2.5

interface Props {
  pdf: PDFDocumentProxy
  page: number
  zoom: number
  /** In degrees. */
  rotation: number
}

/** One page, as wide as there is room for it. */
export function PdfPage({ pdf, page, zoom, rotation }: Props) {
  const stage = useRef<HTMLDivElement>(null)
  const width = useContentWidth(stage)
  const [failure, setFailure] = useState<string | null>(null)

  useEffect(() => {
    if (width <= 0) return
    let stop = () => {}
    // Cancelling reaches only a drawing that has begun. This flag also stops one that still waits
    // for its page, and keeps the rejection of a cancelled drawing from being shown as a failure.
    let isWanted = true
    const draw = async () => {
      const sheet = await pdf.getPage(page)
      if (!isWanted) return
      const { width: ownWidth } = sheet.getViewport({ scale: 1, rotation: sheet.rotate + rotation })
      // A page 600 wide in a stage of 902 gets a fit of 900 / 600 = 1.5; a zoom of 1.2 then makes
      // the scale 1.8. The width is that of the turned page, as a quarter turn swaps the sides.
      const fit = Math.min(largestFit, Math.max(1, width - 2) / ownWidth)
      const scale = Math.max(0.01, fit * zoom)
      const viewport = sheet.getViewport({ scale, rotation: sheet.rotate + rotation })
      const ratio = Math.min(sharpest, window.devicePixelRatio || 1)
      // The page before stays until this one is drawn, so that nothing flickers.
      const canvas = document.createElement('canvas')
      canvas.width = Math.max(1, Math.floor(viewport.width * ratio))
      canvas.height = Math.max(1, Math.floor(viewport.height * ratio))
      canvas.style.width = `${Math.floor(viewport.width)}px`
      canvas.style.height = `${Math.floor(viewport.height)}px`
      canvas.role = 'img'
      canvas.ariaLabel = `Page ${page} of ${pdf.numPages}`
      // The viewport is in CSS pixels, and this matrix enlarges the drawing to the real pixels of
      // the canvas.
      const transform = ratio === 1 ? undefined : [ratio, 0, 0, ratio, 0, 0]
      const drawing = sheet.render({ canvas, viewport, transform })
      stop = () => drawing.cancel()
      await drawing.promise
      if (!isWanted) return
      setFailure(null)
      stage.current!.replaceChildren(canvas)
    }
    draw().catch((error) => {
      if (!isWanted) return
      setFailure(error?.message || 'This page could not be rendered.')
      stage.current!.replaceChildren()
    })
    return () => {
      isWanted = false
      stop()
    }
  }, [pdf, page, zoom, rotation, width])

  return (
    <>
      {failure && <DocumentPreviewStatus tone="error">{failure}</DocumentPreviewStatus>}
      <ScrollArea ref={stage} className={styles.stage} />
    </>
  )
}

function useContentWidth(element: React.RefObject<HTMLElement | null>) {
  const [width, setWidth] = useState(0)
  useEffect(() => {
    const resized = new ResizeObserver(([entry]) => setWidth(entry!.contentRect.width))
    resized.observe(element.current!)
    return () => resized.disconnect()
  }, [element])
  return width
}
