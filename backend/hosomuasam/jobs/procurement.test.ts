/*
 * Index entries with two invoice numbers run together are put in by hand, the daily job rewrites
 * them from the stored package and statement, and checkInvoices must then find each number by
 * itself.
 */
import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { checkInvoices } from '#hosomuasam/core/independence'
import { goiMoi } from '#hosomuasam/core/package'
import { C_BK, C_CM, C_GOI, type IndexEntry } from '#records/procurement'

test('two invoices that an earlier version wrote down as one are found by the next dossier', async () => {
  const ncc = { ...goiMoi({}).ncc, ten: 'Sao Đồng', mst: '0301' }
  const paid = (so: string) => ({ ...goiMoi({}), ten_goi: 'mua máy in', ncc, hoa_don: { so, kyhieu: 'C26', ngay: '' } })
  const { documents, runJob } = await withBackend({
    [`${C_GOI}/a`]: paid('0000123, 0000124'),
    [`${C_BK}/b`]: { ten: 'Tháng 12', thang: '2026-12', dong: [{ so_hd: '77, 78', ncc: 'Lộc Ninh' }] },
  })
  // "1230000124" is 123 and 0000124 written as one, and "7778" below is 77 and 78.
  documents.update(`${C_CM}/a`, { hoa_don: '0301 C26 123,0000124', chung_tu: [{ so: '1230000124', ncc: ncc.ten }] })
  documents.update(`${C_CM}/b_bk`, { chung_tu: [{ so: '7778', ncc: 'Lộc Ninh' }] })
  // This entry has neither package nor statement behind it; the job must get past it.
  documents.set(`${C_CM}/gone`, { ten_goi: 'gone' })
  await runJob('invoices of dossiers')
  const index = documents.list<IndexEntry>(C_CM).map(({ id, data }) => ({ ...data, id }))
  // Takes the quoted name out of each message, so the expectation shows which dossier was found;
  // 125 was never paid and finds none.
  const found = (so: string, seller = ncc) =>
    checkInvoices({ ...paid(so), ncc: seller }, 'new', index).map(({ noi }) => /“(.+?)”/.exec(noi)?.[1])
  expect([found('124'), found('78', { ...ncc, mst: '', ten: 'Lộc Ninh' }), found('125')]).toEqual([
    ['mua máy in'],
    ['Tháng 12'],
    [],
  ])
})
