// Under which name the results of an indicator and a day are stored.
import type { SheetKind } from '#chatluong/terms/core/indicators'

/** Whatever stands in it must do in an address. */
export const sheetName = (kind: SheetKind, indicator: string, testDate: string) =>
  `${kind === 'SVR' ? 'svr' : 'latex'}_${indicator.replace(/[^A-Za-z0-9]/g, '_')}_${testDate.replaceAll('-', '')}`
