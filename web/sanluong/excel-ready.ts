import { showAlert } from '#components/dialog'
import { newWorkbook } from '#utils/papers/excel'

/** The writer of workbooks comes with the first one. Says these words and answers false when it cannot be loaded. */
export async function isExcelReady(words: string): Promise<boolean> {
  try {
    await newWorkbook()
    return true
  } catch (error) {
    console.warn('[excel]', error)
    await showAlert(words)
    return false
  }
}
