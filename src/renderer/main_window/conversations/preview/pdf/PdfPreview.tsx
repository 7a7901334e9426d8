/*
 * Shows a PDF under a toolbar for page, zoom and rotation. The document comes from `usePdf`; until
 * it is open, a status or the failure takes its place. Page, zoom and rotation are kept here and
 * handed to `PdfPage`, which does the drawing. The page field keeps a draft of its own and reports
 * a number when it loses the focus.
 */
import { ChevronLeft, ChevronRight, RotateCw, ZoomIn, ZoomOut } from 'lucide-react'
import { type KeyboardEvent, useState } from 'react'
import { Button } from '../../../shell/elements/Button.tsx'
import { IconButton } from '../../../shell/elements/IconButton.tsx'
import { DocumentPreviewStatus } from '../DocumentPreviewStatus.tsx'
import { PdfPage } from './PdfPage.tsx'
import styles from './PdfPreview.module.css'
import { usePdf } from './usePdf.ts'

interface Props {
  sourceUrl: string
  initialPage?: number
}

/** In per cent. */
const zoomStep = 15
/**
 * Both limits lie whole steps away from 100: 100 − 3 × 15 = 55 and 100 + 7 × 15 = 205. The buttons
 * compare before they step, so a limit off this grid would be overstepped.
 */
const smallest = 55
const largest = 205

const iconProps = { size: 16, 'aria-hidden': true }

/** A PDF, page by page. Another document or place in it needs another `key`. */
export function PdfPreview({ sourceUrl, initialPage = 1 }: Props) {
  const { pdf, failure } = usePdf(sourceUrl)
  const [wantedPage, setPage] = useState(initialPage)
  const [zoom, setZoom] = useState(100)
  const [rotation, setRotation] = useState(0)
  const last = pdf?.numPages ?? 0
  // The wish is kept as it is and clamped on each render, because the length is unknown until the
  // document opens. A wish for page 12 gives 1 while `last` is 0, then 12, or 9 if there are only
  // 9 pages.
  const page = Math.max(1, Math.min(last, wantedPage))
  return (
    <div className={styles.preview}>
      <div role="toolbar" aria-label="PDF controls" className={styles.controls}>
        <IconButton
          small
          label="Previous page"
          icon={<ChevronLeft {...iconProps} />}
          disabled={page <= 1}
          onClick={() => setPage(page - 1)}
        />
        <PageField key={page} page={page} last={last} onChange={setPage} />
        <IconButton
          small
          label="Next page"
          icon={<ChevronRight {...iconProps} />}
          disabled={page >= last}
          onClick={() => setPage(page + 1)}
        />
        <span className={styles.gap} />
        <IconButton
          small
          label="Zoom out"
          icon={<ZoomOut {...iconProps} />}
          disabled={zoom <= smallest}
          onClick={() => setZoom(zoom - zoomStep)}
        />
        <Button
          kind="quiet"
          small
          className={styles.zoom}
          aria-label={`Reset zoom, ${zoom}%`}
          title="Reset zoom"
          onClick={() => setZoom(100)}
        >
          {zoom}%
        </Button>
        <IconButton
          small
          label="Zoom in"
          icon={<ZoomIn {...iconProps} />}
          disabled={zoom >= largest}
          onClick={() => setZoom(zoom + zoomStep)}
        />
        <IconButton
          small
          label="Rotate clockwise"
          icon={<RotateCw {...iconProps} />}
          onClick={() => setRotation((rotation + 90) % 360)}
        />
      </div>
      {failure ? (
        <DocumentPreviewStatus tone="error">{failure}</DocumentPreviewStatus>
      ) : pdf ? (
        <PdfPage pdf={pdf} page={page} zoom={zoom / 100} rotation={rotation} />
      ) : (
        <DocumentPreviewStatus>Opening PDF…</DocumentPreviewStatus>
      )}
    </div>
  )
}

interface FieldProps {
  page: number
  /** 0 until the document is open. */
  last: number
  onChange: (page: number) => void
}

/**
 * The draft starts from `page` and doesn't follow it later: the `key` set by the toolbar makes a
 * new field whenever the page changes.
 */
function PageField({ page, last, onChange }: FieldProps) {
  const [text, setText] = useState(String(page))
  const choose = () => {
    // Text that isn't a number, an empty field and 0 all fall back to the current page. In a
    // document of 12 pages, “3.7” gives 3, “-2” gives 1 and “99” gives 12.
    const wanted = Math.max(1, Math.min(last, Math.trunc(Number(text)) || page))
    // Needed when the page stays the same: no new field is made then, and the raw text would
    // remain.
    setText(String(wanted))
    onChange(wanted)
  }
  const press = (event: KeyboardEvent<HTMLInputElement>) => {
    // Enter only leaves the field, so that the choice is made in one place, by the blur.
    if (event.key === 'Enter') event.currentTarget.blur()
  }
  return (
    <span className={styles.page}>
      <input
        aria-label="Page number"
        inputMode="numeric"
        value={text}
        disabled={last === 0}
        onChange={(event) => setText(event.target.value)}
        onBlur={choose}
        onKeyDown={press}
      />
      of {last || '—'}
    </span>
  )
}
