import type { ImportReceipt } from '../../../../shared/records/conversationImports.ts'

type Count = keyof { [K in keyof ImportReceipt as K extends `${string}Count` ? K : never]: unknown }

/**
 * What became of the conversations of one import.
 * @param current The words for those that were up to date.
 */
export function importCountsText(receipts: ImportReceipt[], current: string) {
  const count = (...names: Count[]) =>
    receipts
      .reduce((sum, receipt) => names.reduce((all, name) => all + receipt[name], sum), 0)
      .toLocaleString()
  return [
    `${count('importedCount')} imported`,
    `${count('updatedCount')} updated`,
    `${count('currentCount')} ${current}`,
    `${count('incompatibleCount', 'failedCount')} need attention`,
  ].join(' · ')
}
