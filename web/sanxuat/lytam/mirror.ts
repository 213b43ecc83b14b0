// Where a storage lot's latex came from, and its copy for traceability made by hand: otherwise the server makes it after each
// change (`backend/sanxuat/jobs/latex-copies`).
import { showToast } from '#components/toast'
import type { StorageLot } from '#records/latex-workbook'
import { callFunction } from '#utils/server/functions'
import { reasonOf } from '#utils/reason'
import { daysOfOrigin, type Origin, originOf } from './origin'
import { readDay, addToWorkbook, mayOrRefuse } from './workbook'

export async function readOrigin(lot: StorageLot): Promise<Origin> {
  const days = daysOfOrigin(lot)
  const books = await Promise.all(days.map((day) => readDay(day)))
  return originOf(lot, Object.fromEntries(days.map((day, at) => [day, books[at]])))
}

export async function dongBoEudr(lot: string) {
  if (!mayOrRefuse('edit')) return
  try {
    await callFunction('copyLatexLot', { lot })
    showToast('Đã đồng bộ 1 lô sang EUDR', 'success')
  } catch (error) {
    showToast(`Chưa đồng bộ được sang EUDR: ${reasonOf(error)}`, 'error')
  }
}

addToWorkbook({ _nguonLo: readOrigin, dongBoEudr })
