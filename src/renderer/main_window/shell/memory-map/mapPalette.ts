import { useEffect, useState } from 'react'
import type { CollectionColor } from '../../../../shared/memory/memoryDocument.ts'
import type { MemoryHealthState } from '../memory/documentHealth.ts'

/** What a canvas needs to know of the window's look. */
export interface MemoryMapPalette {
  /** Behind the map, and around texts that lie over lines. */
  canvas: string
  ink: string
  inkSoft: string
  edge: string
  edgeActive: string
  edgeStructured: string
  collections: Record<CollectionColor, string>
  health: Record<MemoryHealthState, string>
  face: string
}

/** The colours and the type face that hold at this moment. */
function readMemoryMapPalette(): MemoryMapPalette {
  const style = getComputedStyle(document.documentElement)
  const token = (name: string, fallback: string) => style.getPropertyValue(name).trim() || fallback
  const gold = token('--gold', '#d9b15f')
  const ember = token('--ember', '#e47d58')
  const violet = token('--violet', '#9f80bd')
  const danger = token('--danger', '#d66d61')
  const faint = token('--ink-faint', '#777e70')
  return {
    canvas: token('--panel-solid', '#1b2019'),
    ink: token('--ink', '#f1efe6'),
    inkSoft: token('--ink-soft', '#b6b7aa'),
    edge: token('--graph-edge', 'rgba(182, 183, 170, 0.1)'),
    edgeActive: token('--graph-edge-active', '#d9b15f'),
    edgeStructured: token('--graph-edge-structured', 'rgba(217, 177, 95, 0.18)'),
    collections: {
      gold,
      teal: token('--teal', '#6ab7a8'),
      ember,
      blue: token('--blue', '#798bd7'),
      violet,
      sage: token('--sage', '#91a57f'),
      slate: faint,
      rose: danger,
      cyan: token('--cyan', '#55b8c5'),
    },
    health: {
      conflicted: danger,
      unresolved: ember,
      stale: gold,
      unverified: violet,
      orphaned: faint,
    },
    face: token('--face', '"Avenir Next", "Segoe UI", sans-serif'),
  }
}

/** The colour for a text: the faintest one is for signs only. */
export function textColor({ collections, inkSoft }: MemoryMapPalette, color: string) {
  return color === collections.slate ? inkSoft : color
}

/** The palette of the theme in force; a canvas doesn't follow the theme by itself. */
export function useMemoryMapPalette() {
  const [palette, setPalette] = useState(readMemoryMapPalette)
  useEffect(() => {
    const read = () => setPalette(readMemoryMapPalette())
    const theme = new MutationObserver(read)
    const attributeFilter = ['data-theme', 'data-appearance']
    theme.observe(document.documentElement, { attributes: true, attributeFilter })
    const dark = matchMedia('(prefers-color-scheme: dark)')
    dark.addEventListener('change', read)
    return () => {
      theme.disconnect()
      dark.removeEventListener('change', read)
    }
  }, [])
  return palette
}
