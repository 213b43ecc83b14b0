// What the supervision party wrote down about the teams' work on their lots.
import type { Backend } from '#backend/services'
import { type DiaryRow, FERTILISER_DIARY } from '#records/fertiliser'
import type { FertiliserMinutes } from '#records/field-minutes'
import { VISITS } from '#records/lot-visits'
import { summary } from '#sanluong/minutes/core/fertiliser-form'
import { doiChieu } from '#sanluong/minutes/core/reconciliation'
import { addDays, today } from '#utils/dates'
import { dice } from './dice'
import { accounts, type SampleRecords } from './index'

/**
 * Takes every sixth application from the stored diary and writes inspection minutes for it, mostly
 * in agreement, sometimes a bag short or a day later. The diary is read through `documents`, so
 * the fertiliser sample must be stored first, as the order of the file names ensures. `doiChieu`
 * gets the whole diary to compare with, not only the sixth rows.
 */
const party = 'Phạm Văn Đội, Lê Thị Kiểm'

export function sample({ documents }: Backend): SampleRecords {
  const chance = dice(2314)
  const records: SampleRecords = {}
  const diary = documents.list<DiaryRow>(FERTILISER_DIARY).map(({ data }) => data)
  for (const [at, row] of diary.filter((_, place) => place % 6 === 0).entries()) {
    const luck = chance()
    // One draw settles both deviations, so a row is never short and late at once. Below 0.15 the
    // first kind loses a bag, [3, 5, 3, 0] becoming [2, 5, 3, 0]; otherwise the same array is
    // passed on, which the test for `ghiChu` relies on.
    const bao = luck < 0.15 ? row.bao.map((count, kind) => (kind ? count : Math.max(0, count - 1))) : row.bao
    const ngay = luck > 0.9 ? addDays(row.ngay, 1) : row.ngay
    if (ngay > today()) continue
    const uid = at % 2 ? 'doitruong' : 'admin'
    const createdAt = `${ngay}T03:20:00.000Z`
    const { nam, loCode, loKey, idphongban = '', idbophan = '', doi, lan, dtBon, pp = '' } = row
    const ghiChu = bao === row.bao ? '' : 'Còn 1 bao chưa rải hết, đội bón bù cuối ngày.'
    const minutes: Omit<FertiliserMinutes, 'id'> = {
      loai: 'bonphan',
      topics: ['phanbon'],
      nam,
      ngay,
      loCode,
      loKey,
      idphongban,
      idbophan,
      doi,
      lan,
      bao,
      dtBon,
      pp,
      cocau: 'VC',
      thanhVien: party,
      ketLuan: ghiChu ? 'nhacnho' : 'dat',
      noiDung: summary(lan, bao, ghiChu),
      ghiChu,
      deXuat: '',
      doiChieu: doiChieu({ loKey, lan, ngay, bao }, diary).kq,
      gps: null,
      photos: [],
      source: 'giamsat-bonphan',
      createdAt,
      createdBy: uid,
      createdByName: accounts[uid]?.hoTen ?? '',
      updatedAt: createdAt,
    }
    records[`${VISITS}/bp-mau-${at}`] = minutes
  }
  return records
}
