import { createContext, use } from 'react'
import { ImportChoice } from './ImportChoice.ts'
import { importWork } from './ImportWork.ts'

/** What the page holds for one visit. */
export class ImportVisit {
  readonly choice = new ImportChoice()
  readonly work = importWork

  /** Follows the application until the answer is called. */
  begin() {
    void this.choice.open()
    const unsubscribe = this.work.use.subscribe((now, before) => {
      // Other conversations count as imported.
      if (isBusy(before) && !isBusy(now)) void this.choice.readAgain()
    })
    return () => {
      unsubscribe()
      this.choice.showCollections()
      // The result of an import under way waits for the next visit.
      if (!isBusy(this.work.use.getState())) this.work.forgetResult()
    }
  }

  showCollections() {
    this.choice.showCollections()
    this.work.forgetResult()
  }
}

const isBusy = ({ progress, isUndoing }: ReturnType<typeof importWork.use.getState>) =>
  progress !== null || isUndoing

export const ImportContext = createContext<ImportVisit | null>(null)

export function useImport() {
  const visit = use(ImportContext)
  if (!visit) throw new Error('This belongs on the page that imports conversations.')
  return visit
}
