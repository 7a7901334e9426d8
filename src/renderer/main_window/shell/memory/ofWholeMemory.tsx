import type { ComponentType } from 'react'
import { useAllDocuments } from '../state/useAllDocuments.ts'
import { UnreadMemory } from './UnreadMemory.tsx'

/** A page that shows any of the documents, and comes when all are read. */
export const ofWholeMemory = (Page: ComponentType) => () =>
  useAllDocuments() ? <Page /> : <UnreadMemory />
