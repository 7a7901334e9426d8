import type { ComponentType } from 'react'
import { LoadingPanel } from '../elements/LoadingPanel.tsx'
import { useAllDocuments } from '../state/useAllDocuments.ts'

/** A page that shows any of the documents, and comes when all are read. */
export const ofWholeMemory = (Page: ComponentType) => () =>
  useAllDocuments() ? <Page /> : <LoadingPanel>Reading your memory…</LoadingPanel>
