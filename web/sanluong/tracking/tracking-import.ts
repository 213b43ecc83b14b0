// `SanluongTdImport`: the technical department's yield-tracking workbook becomes the year's document.
import { type StoredTracking, YIELD_TRACKING } from '#records/yield-tracking'
import { lotKeyOf } from '#sanluong/core/lot-key'
import { lotKeyNow } from '#sanluong/lots/lot-codes'
import { LOS } from '#sanluong/page'
import { thisMoment } from '#utils/dates'
import { db, doc, runTransaction } from '#utils/db'
import { readSheets } from '#utils/papers/excel'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import { DOI } from './core/series'
import { type ParsedTracking, readTracking } from './core/tracking-sheet'

let parsed: ParsedTracking | undefined

/** A document holds a megabyte. */
const MAX_BYTES = 1_000_000

export const SanluongTdImport = {
  COL: YIELD_TRACKING,
  DOI,
  /** A name that others call; nothing is left to set up. */
  init: () => SanluongTdImport,
  async parse(file: Blob) {
    parsed = undefined
    const known = new Set(LOS.map(({ idvc_danhmuc_lo, id }) => lotKeyOf(idvc_danhmuc_lo || id)))
    return (parsed = readTracking(await readSheets(file, { merged: true }), lotKeyNow, known))
  },
  parsed: () => parsed,
  /** Maps of an earlier import keep the keys that this workbook lacks, like the season of an older year. */
  async commit() {
    if (!parsed) throw new Error('Chưa đọc file.')
    const { nam, ngayCuoi, hsNam, kh, mua, curve, hsLn, mhThamSo, uoc, ngay, lo } = parsed
    if (!nam) throw new Error('Không xác định được năm từ sheet "Ngày".')
    const record: StoredTracking = {
      nam,
      ngayCuoi,
      hsNam,
      kh,
      mua,
      curve,
      hsLn: hsLn && JSON.stringify(hsLn),
      mhThamSo,
      uoc,
      ngay: JSON.stringify(ngay),
      lo: JSON.stringify(lo),
      soNgay: ngay.length,
      soLo: lo.length,
      updatedAt: thisMoment().toISOString(),
      updatedBy: me.id,
      nguon: 'theodoi-sl',
    }
    if (JSON.stringify(record).length > MAX_BYTES) throw new Error('File có quá nhiều lô để lưu trong một năm.')
    // Without a network it fails at once, instead of waiting for one.
    await runTransaction(db, async (transaction) => {
      transaction.set(doc(db, YIELD_TRACKING, String(nam)), record, { merge: true })
    })
    return { nam, soNgay: ngay.length, soLo: lo.length }
  },
}

publish({ SanluongTdImport })
