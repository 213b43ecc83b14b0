// Storage lots note what they held when they were tested: what joins a full tank later, whatever day it is written under, has not
// been.
import { tankOf } from '#backend/chatluong/rules/tanks-of-samples'
import { readerFor } from '#backend/rules/reader'
import { LATEX_SAMPLES } from '#records/laboratory'
import type { Backend } from '#backend/services'
import { readAll } from '#backend/eudr/trace/records'
import { type LotResult, STORAGE_LOTS, type StorageLot } from '#records/latex-workbook'
import { receivedBy } from '#sanxuat/lytam/core/stock'
import { onWrite } from '#backend/jobs/index'

type Tests = Record<string, Pick<LotResult, 'ngay'> | undefined>
const testsOf = (lot: StorageLot | null) => ({ ...lot?.kn, ...lot?.mauQLCL }) as Tests
const allAt = (held: number, ids: readonly string[]) => Object.fromEntries(ids.map((id) => [id, held]))

/** Samples that the laboratory wrote itself name the lot by its code. */
function namedBy({ documents }: Backend, id: string, { code }: StorageLot): string[] {
  const from = readerFor(documents)
  const samples = code ? readAll(documents, LATEX_SAMPLES, { where: [['batchNM', '==', code]] }) : []
  return samples.flatMap((one) => (!one.lyTamLoId && tankOf(from, one)?.id === id ? one.id : []))
}

onWrite(STORAGE_LOTS, ({ backend, id: lot, path, before, after }) => {
  const full = [after, before].find((lot) => !!lot && lot.status !== 'nap')
  if (!after || !(after.tested || full)) return
  const [earlier, now] = [testsOf(before), testsOf(after)]
  // A result that gets another day is another test.
  const fresh = Object.keys(now).filter((id) => !after.tested || earlier[id]?.ngay !== now[id]!.ngay)
  if (!after.tested || after.code !== before?.code)
    fresh.push(...namedBy(backend, lot, after).filter((id) => after.tested?.[id] === undefined))
  if (after.tested && !fresh.length) return
  backend.documents.update(path, {
    tested: { ...after.tested, ...allAt(receivedBy(after.tested ? after : full!), fresh) },
  })
})

onWrite(LATEX_SAMPLES, ({ backend, id, before, after }) => {
  if (!after || after.lyTamLoId || after.batchNM === before?.batchNM) return
  const tank = tankOf(readerFor(backend.documents), after)
  if (tank?.tested && tank.tested[id] === undefined)
    backend.documents.update(`${STORAGE_LOTS}/${tank.id}`, { tested: { ...tank.tested, [id]: receivedBy(tank) } })
})
