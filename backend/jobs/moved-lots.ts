// A lot that goes to another team or reception point takes its farming tasks along: its people of now go on with them.
import { setImmediate as breathe } from 'node:timers/promises'
import type { Backend } from '#backend/services'
import { FARMING_PLANS } from '#records/farming-calendar'
import { COL } from '#records/garden'
import type { Lot } from '#records/lots'
import { catalog, keyOf, yearsOf } from './lot-years'
import { daily, onWrite } from './index'

function takeTasks({ documents }: Backend, id: string, lot: Lot) {
  const { idphongban, idbophan = '' } = lot
  if (!idphongban) return
  for (const { path, data } of yearsOf(documents, FARMING_PLANS, keyOf(id, lot)))
    if (data.idphongban !== idphongban || (data.idbophan ?? '') !== idbophan)
      documents.update(path, { idphongban, idbophan })
}

onWrite(COL.lo, ({ backend, id, before, after }) => {
  const [was, is] = [before, after] as unknown as (Lot | null)[]
  if (was && is && (was.idphongban !== is.idphongban || (was.idbophan ?? '') !== (is.idbophan ?? '')))
    takeTasks(backend, id, is)
})

/** Lots that went to another team before their tasks followed. */
daily('tasks of moved lots', '00:40', async (backend) => {
  await backend.documents.ready(FARMING_PLANS, { where: [['loKey', '==', '']] })
  for (const [at, lot] of catalog(backend).entries()) {
    takeTasks(backend, lot.id, lot)
    if (at % 10 === 9) await breathe()
  }
})
