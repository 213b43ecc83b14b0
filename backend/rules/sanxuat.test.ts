import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { FACTORY_RIGHTS, FACTORY_RIGHTS_ID, type FactoryRights } from '#records/factory-rights'
import { PRODUCTION_BATCHES } from '#records/production-batches'
import { flagsOf } from '#sanxuat/core/rights'
import { db, doc, updateDoc } from '#utils/db'

const change = (id: string, fields: object) => () => updateDoc(doc(db, PRODUCTION_BATCHES, id), { ...fields })
const writes = {
  'counts bales': change('a', { soBanhThucTe: 3 }),
  'corrects the treatment': change('a', { 'stageData.xulymu.params.paramPHSauPL': 7 }),
  'measures a trough': change('a', { 'stageData.taodong.params.paramSoMuong': 7 }),
  'deletes a batch': change('a', { deletedAt: 'now' }),
  'takes one out of the bin': change('old', { deletedAt: null }),
}

test.each<[who: string, rights: FactoryRights, may: (keyof typeof writes)[]]>([
  ['who only dries', { tabs: { mes: flagsOf('V') }, stages: { say: flagsOf('CRUD') } }, ['counts bales']],
  [
    'who coagulates',
    { tabs: { mes: flagsOf('V') }, stages: { taodong: flagsOf('CRUD') } },
    ['counts bales', 'measures a trough', 'deletes a batch'],
  ],
  [
    'a shift leader',
    { tabs: { mes: flagsOf('VCE') } },
    ['counts bales', 'corrects the treatment', 'measures a trough'],
  ],
])('%s changes of a batch what belongs to his stage', async (_, rights, may) => {
  vi.spyOn(console, 'error').mockReturnValue()
  vi.spyOn(console, 'warn').mockReturnValue()
  const batch = { factory: 'A1', processStage: 'taodong', stageData: { xulymu: { params: {} } } }
  await withBackend(
    {
      [`${FACTORY_RIGHTS}/${FACTORY_RIGHTS_ID}`]: { users: { an: rights } },
      [`${PRODUCTION_BATCHES}/a`]: batch,
      [`${PRODUCTION_BATCHES}/old`]: { ...batch, deletedAt: 'then' },
    },
    { as: { uid: 'an', role: 'user' } },
  )
  const done: string[] = []
  for (const [name, write] of Object.entries(writes))
    await write().then(
      () => done.push(name),
      () => {},
    )
  expect(done).toEqual(may)
})
