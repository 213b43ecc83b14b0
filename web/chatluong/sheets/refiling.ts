// Results are filed by the number and the day of their sample: they go along when one of the two changes.
import type { TestSheet } from '#records/laboratory-sheets'
import type { SheetKind } from '#chatluong/terms/core/indicators'
import { db, doc, serverTimestamp, type Transaction } from '#utils/db'
import { changed } from '#utils/news'
import { type FiledAs, refileResults } from './core/latex'
import { sheetId, sheetLists } from './sheets'

/** In the transaction that changes the sample, before its writes. `holding`: the sheets that have results of it. */
export async function refileIn(
  transaction: Transaction,
  kind: SheetKind,
  holding: readonly Pick<TestSheet, 'id' | 'indicator'>[],
  from: FiledAs,
  to: FiledAs,
): Promise<TestSheet[]> {
  const refOf = (id: string) => doc(db, sheetLists[kind].name, id)
  const idOf = (indicator: string) => sheetId(kind, indicator, to.day)
  const ids = [...new Set(holding.flatMap(({ id, indicator }) => [id, idOf(indicator)]))]
  const read = await Promise.all(ids.map((id) => transaction.get(refOf(id))))
  const there = new Map(
    read.flatMap((one) => (one.exists() ? [[one.id, { ...one.data(), id: one.id } as TestSheet]] : [])),
  )
  const sheets = refileResults([...there.values()], from, to, idOf)
  for (const { id, ...sheet } of sheets) {
    const { rows, equipAssignments } = sheet
    const stamps = { updatedAt: serverTimestamp() }
    if (there.has(id))
      transaction.update(refOf(id), { rows, equipAssignments, trimReason: `refile-${Date.now()}`, ...stamps })
    else transaction.set(refOf(id), { ...sheet, ...stamps, createdAt: serverTimestamp() })
  }
  return sheets
}

export function showRefiled(kind: SheetKind, sheets: readonly TestSheet[]) {
  for (const { id, ...sheet } of sheets) sheetLists[kind].put(id, sheet)
  changed('sheets', { kind, days: sheets.map(({ testDate }) => testDate) })
}
