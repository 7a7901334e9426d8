import { useLayoutEffect, useState } from 'react'

/** The greatest width at which the grid is drawn. */
const widest = 1480

/** The width that the panels have together, known before they are first drawn. */
export function useGridWidth() {
  const [grid, setGrid] = useState<HTMLElement | null>(null)
  const [width, setWidth] = useState(widest)
  useLayoutEffect(() => {
    if (!grid) return
    const measure = () => setWidth(grid.clientWidth)
    measure()
    const sizes = new ResizeObserver(measure)
    sizes.observe(grid)
    return () => sizes.disconnect()
  }, [grid])
  return { grid, setGrid, width }
}
