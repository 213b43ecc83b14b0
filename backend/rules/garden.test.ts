import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { db, deleteDoc, doc, setDoc, updateDoc } from '#utils/db'

const refused = { code: 'permission-denied' }
const at = (path: string) => doc(db, path)
const ours = at('cansanluong_phancao/ours')
const imported = (by: string, action = 'pc_import') =>
  setDoc(at(`sanluong_audit_log/${by}-${action}`), { action, by, detail: { importId: '1', src: 'manual' } })

test('a team leader keeps the panels of the team: none is given away, deleted, or said to be imported', async () => {
  const { documents } = await withBackend(
    {
      'cansanluong_phancao/ours': { idvc_phancao: 'L_A01', idphongban: 'J', idbophan: 'J.1' },
      'cansanluong_phancao/theirs': { idvc_phancao: 'M_A01', idphongban: 'K', idbophan: 'K.1' },
      'cansanluong_config/doi_managers': { map: { an: ['J'] } },
    },
    { as: { uid: 'an', role: 'user' } },
  )
  const refusals: [string, () => Promise<unknown>][] = [
    ['another team’s panel', () => updateDoc(at('cansanluong_phancao/theirs'), { idnhanvien: 'CN1' })],
    ['a panel given to another team', () => updateDoc(ours, { idphongban: 'K', idbophan: 'K.1' })],
    ['a deletion', () => deleteDoc(ours)],
    ['an import that never was', () => imported('an')],
    ['an undo that never was', () => imported('an', 'pc_import_undo')],
    ['a team in the own charge', () => updateDoc(at('cansanluong_config/doi_managers'), { 'map.an': ['J', 'K'] })],
    ['a station account', () => setDoc(at('cansanluong_users/an'), { username: 'an', active: 1 })],
  ]
  for (const [what, write] of refusals) await expect(write(), what).rejects.toMatchObject(refused)
  await updateDoc(ours, { idnhanvien: 'CN1' })
  await imported('an', 'pii_view')
  expect(documents.get('cansanluong_phancao/ours')).toMatchObject({ idnhanvien: 'CN1', idphongban: 'J' })
})

test('no team takes the letters by which another one’s lots are found', async () => {
  await withBackend({
    'cansanluong_doi/sv': { idphongban: 'DV.PB.S', ten_doi: 'Đội Sarvel', prefix: 'SV' },
    'cansanluong_doi/jv': { idphongban: 'DV.PB.J', prefix: 'JV' },
  })
  const letters = (prefix: string) => setDoc(at('cansanluong_doi/jv'), { prefix }, { merge: true })
  await expect(letters('SV')).rejects.toThrow('Tiền tố SV là của Đội Sarvel.')
  await letters('JW')
})
