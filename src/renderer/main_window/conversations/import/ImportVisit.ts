import { createContext, use } from 'react'
import { ImportChoice } from './ImportChoice.ts'
import { ImportWork } from './ImportWork.ts'

/** What the page holds for one visit. */
export class ImportVisit {
  readonly choice = new ImportChoice()
  readonly work = new ImportWork(this.choice)

  /** Follows the application until the answer is called. */
  begin() {
    void this.choice.open()
    const stopFollowing = this.work.follow()
    return () => {
      stopFollowing()
      this.choice.showCollections()
    }
  }

  showCollections() {
    this.choice.showCollections()
    this.work.forgetResult()
  }
}

export const ImportContext = createContext<ImportVisit | null>(null)

export function useImport() {
  const visit = use(ImportContext)
  if (!visit) throw new Error('This belongs on the page that imports conversations.')
  return visit
}
