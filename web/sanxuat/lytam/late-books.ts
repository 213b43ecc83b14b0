// The books for pages that only send what waits: with the factory's parameters and the lots, which the works go by.
import { getDoc } from '#utils/db'
import { applySettings } from './specification'
import { listState, lotsOfTank, refCauHinh, TabLyTam } from './workbook'
import type { WorkbookSettings } from '#records/latex-workbook'

import.meta.glob(['./books/*.ts', '!**/*.test.ts'], { eager: true })

export async function ready() {
  applySettings(((await getDoc(refCauHinh())).data() as WorkbookSettings | undefined) ?? null)
  if (listState.lots !== 'known') TabLyTam._lots = await lotsOfTank()
}
