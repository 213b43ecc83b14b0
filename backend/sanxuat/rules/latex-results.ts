// By what its tests say latex leaves a storage lot, or stays.
import { FAC, type LimitSet, type StorageLot, WORKBOOK_SETTINGS, type WorkbookSettings } from '#records/latex-workbook'
import { exportCheck } from '#sanxuat/lytam/core/lot-tests'
import { exportFault } from '#sanxuat/lytam/lot-rules'
import { layOver, defaultSettings } from '#sanxuat/lytam/specification'
import type { Ask } from '#backend/rules/index'
import { lotAfter } from './latex-rows'

export function limitsOf(get: Ask['get'], { loai }: Pick<StorageLot, 'loai'>): LimitSet {
  const settings = get(`${WORKBOOK_SETTINGS}/${FAC}`) as WorkbookSettings | null
  return layOver(defaultSettings.TCVN6314, settings?.TCVN6314)[loai === 'LA' ? 'LA' : 'HA']
}

/** What the tests of a lot say by the factory's limits. */
export const testsOf = ({ get }: Pick<Ask, 'get'>, lot: StorageLot) => exportCheck(lot, limitsOf(get, lot))

/** Why latex of a lot that failed its tests may not leave on a day, in a container either; '' for all other. */
export function failedLatex(ask: Ask, id: string, day: string): string {
  const lot = lotAfter(ask, id)
  const check = lot && testsOf(ask, lot)
  return check?.verdict.dat === false && check.test.ngay <= day ? exportFault(lot!, check) : ''
}
