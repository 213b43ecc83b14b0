// What is done with a storage lot: its status, its code, its test results, treatments and changes of its stock.
import { ask } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { saveForm } from '#components/forms/save-form'
import { bounds } from '#components/forms/stands'
import {
  type Adjustment,
  FAC,
  type LotResult,
  type LotStatus,
  STORAGE_LOTS,
  type StorageLot,
} from '#records/latex-workbook'
import { ADJUSTMENT_FIELDS, LOT_RESULT_FIELDS, STORAGE_LOT_FIELDS, TAKEN_FIELDS } from '#records/latex-workbook-fields'
import { enteredAt } from '#sanxuat/lytam/core/lot-tests'
import { fmtKg } from '#sanxuat/lytam/core/numbers'
import { firstDayOf, ngaySinhNhat, tonLo } from '#sanxuat/lytam/core/stock'
import {
  amountIn,
  numberIn,
  formCell,
  textIn,
  valueIn,
  moModal,
  refuse,
  Refused,
  formHeading,
} from '#sanxuat/lytam/cells'
import { TOLERANCE } from '#sanxuat/lytam/exports'
import { lotIn, lotsIn } from '#sanxuat/lytam/fills'
import { DeletedMeanwhile } from '#sanxuat/late-entry'
import { workOf } from '#sanxuat/late-work'
import { lotIdOf, resultHeld, statusFault } from '#sanxuat/lytam/lot-rules'
import { otherLine } from '#sanxuat/lytam/mixed'
import { askAndRemove, saySaved } from '#sanxuat/lytam/parts'
import { SAMPLE_KINDS, TT_LO } from '#sanxuat/lytam/specification'
import { withChanges, changesOf, enteredByBoth, mustBeAsSeen } from '#sanxuat/lytam/rows'
import { newCode } from '#utils/codes'
import {
  addToWorkbook,
  mayOrRefuse,
  loById,
  lotRef,
  lotsOfTank,
  mayRemove,
  signedInPerson,
  TabLyTam,
} from '#sanxuat/lytam/workbook'
import { today, showDay } from '#utils/dates'
import { collection, db, deleteField, FieldPath, getDocsFromServer, query, serverTimestamp, where } from '#utils/db'
import { codeIn } from '#utils/documents/declared'
import { codeKey } from '#utils/text'

/**
 * Put before the reason of a failure nobody planned for, in trouble as well as in the forms and
 * removals that get it as an option.
 */
const failed = 'Lỗi: '
/**
 * A Refused carries a sentence written for the person, so it is shown as it stands. Anything else
 * goes to the console too and is shown with the prefix and its reason.
 */
function trouble(error: unknown) {
  if (error instanceof Refused) return refuse(error.message)
  console.error('[LyTam]', error)
  return refuse(failed + reasonOf(error))
}

// ---- status

function question({ bon, code, nhap, ...lot }: StorageLot, target: LotStatus) {
  // The intake is taken out of the lot by itself because the birthday is reckoned from it. For the
  // stock it has to go back in, as tonLo gets the rest of the lot without it.
  if (target === 'day')
    return `Chốt ĐẦY bồn ${bon} (lô ${code}, ${fmtKg(tonLo({ ...lot, nhap }).ton)} kg)? Sau đó không nạp thêm; ngày sinh nhật ${showDay(ngaySinhNhat(nhap))} là mốc kiểm 7 ngày/lần.`
  if (target === 'nap') return `Mở lại nạp cho lô ${code}?`
  if (target === 'het')
    return `Kết thúc lô ${code}? Bồn ${bon} sẽ trống, sẵn sàng nhận lô mới (nhớ vệ sinh, phun Formol 5–10%).`
  return `Mở lại lô ${code}?`
}

/**
 * What the transaction needs to judge the change afresh. It holds ids and the status that the
 * person saw, not the lots themselves, since those are read again when the change is written.
 */
interface StatusChange {
  id: string
  from: LotStatus
  target: LotStatus
  day: string
  /** Lots of its tank, also one that somebody has just opened there. */
  tank: string[]
}
/**
 * Reads the lot again and judges it by the same statusFault as the screen did, because the lot may
 * have moved on between the question and the writing. The update happens only after every check
 * has passed.
 */
const changeStatus = workOf('ttLo', async (transaction, { id, from, target, day, tank }: StatusChange, { late }) => {
  const lot = await lotIn(transaction, id)
  if (lot.status === target) return // it has arrived before
  // A change that arrives late is bound to what its sender saw. Sent as nap to day while the lot
  // stands at xuat by now, it is refused here even if statusFault would let it pass.
  if (late && lot.status !== from)
    throw new Refused(`Lô ${lot.code} vừa được người khác chuyển: ${TT_LO[lot.status].toLowerCase()}`)
  // The other lots of the tank are read only when a finished lot is to be opened again, as another
  // lot may stand in the tank by then. For the other changes the list is empty.
  const others = lot.status === 'het' ? await lotsIn(transaction, tank) : []
  const refused = statusFault(lot, target, others)
  if (refused) throw new Refused(refused)
  // The day of filling up is set once and kept: closing sets it, opening for filling clears it to
  // null, and the next closing sets a new one. The day of the end stays when a finished lot is
  // opened again, so whoever shows it must look at the status as well.
  transaction.update(lotRef(id), {
    status: target,
    capNhatLuc: serverTimestamp(),
    ...(target === 'day' && !lot.ngayDay ? { ngayDay: day } : {}),
    ...(target === 'nap' ? { ngayDay: null } : {}),
    ...(target === 'het' ? { ngayKetThuc: day } : {}),
  })
})

/**
 * Judges the shown lot first, so that nobody is asked to confirm a change that is refused anyway.
 * The same rule is applied once more to the stored lot in changeStatus, and that answer counts.
 */
export async function doiTTLo(id: string, target: LotStatus) {
  const shown = loById(id)
  if (!shown || !mayOrRefuse('edit', 'bon')) return
  // Taken before the dialog opens. The workbook's day may be changed while the question stands
  // there, and the change should carry the day on which it was asked for.
  const day = TabLyTam._ngay
  const problem = statusFault(shown, target, TabLyTam._lots)
  if (problem) return void refuse(problem)
  if (!(await ask({ title: question(shown, target) }))) return
  try {
    const known = await lotsOfTank(shown.bon)
    // The known lots alone would miss one opened after they were read. The id that a lot of this
    // tank would get on this day is therefore added, and the transaction looks there too.
    const tank = [...known.map((one) => one.id), lotIdOf(shown.bon, day, known).id]
    const sent = await changeStatus({ id, from: shown.status, target, day, tank }, `Lô ${shown.code}: ${TT_LO[target]}`)
    saySaved(!!sent, `Đã cập nhật lô ${shown.code}`)
  } catch (error) {
    trouble(error)
  }
}

// ---- code

function suaMaLo(id: string) {
  const lot = loById(id)
  if (!lot || !mayOrRefuse('edit', 'bon')) return
  const body = () => [
    formCell('loMa', 'Mã lô', lot.code, { hint: 'theo QĐ-QLCL-23' }),
    formCell('loGhi', 'Ghi chú', lot.ghiChu, { wide: true }),
  ]
  moModal(`Lô bồn ${lot.bon}`, body, { save: () => saveLotCode(id, lot), failed })
}

/**
 * Saves the code and the note together. An empty code ends here, before anything is asked of the
 * server.
 */
async function saveLotCode(id: string, shown: StorageLot) {
  const code = codeIn(STORAGE_LOT_FIELDS, 'code', valueIn('loMa'), shown.code)
  if (!code) return refuse('Mã lô không được trống')
  // The year is searched only if the code was changed, so editing the note alone costs no query.
  // It is read from the server because the lots at hand need not be all lots of that year.
  if (code !== shown.code) {
    const sameYear = [where('factory', '==', FAC), where('nam', '==', Number(shown.nam))]
    const { docs } = await getDocsFromServer(query(collection(db, STORAGE_LOTS), ...sameYear))
    // Codes are compared by their key, so two spellings with the same key count as one code. The
    // lot itself is left out, or a mere change of its spelling would clash with its own stored
    // code.
    if (docs.some((one) => one.id !== id && codeKey(one.data().code) === codeKey(code)))
      return refuse(`Mã lô ${code} đã dùng trong năm`)
  }
  const ids: Record<string, string> = { code: 'loMa', ghiChu: 'loGhi' }
  const mine = { code, ghiChu: textIn('loGhi') }
  return saveForm({ at: lotRef(id), shown, mine, idOf: (name) => ids[name], done: 'Đã lưu' })
}

// ---- test results

function moKN(lotId: string, knId = '') {
  const lot = loById(lotId)
  const shown = lot?.kn?.[knId]
  // An empty knId means a new result and needs the right to create. An id without a stored result
  // belongs to one that has gone, and no form opens for it.
  if (!lot || (knId && !shown) || !mayOrRefuse(knId ? 'edit' : 'create', 'bon')) return
  // Only an existing result can be held. The reason is shown before the form opens, so nobody
  // types changes that may not be saved.
  const held = shown && resultHeld(lot, shown, today())
  if (held) return void refuse(held)
  const num = { type: 'num' } as const
  // The limits of the cells come from the same table of fields that changeEntry uses to compare
  // entries.
  const may = (field: keyof LotResult) => bounds(LOT_RESULT_FIELDS, field)
  const body = () => [
    formCell('km_ngay', 'Ngày kiểm', shown?.ngay ?? today(), { type: 'date', ...may('ngay') }),
    formCell('km_loai', 'Loại mẫu', shown?.loaiMau ?? 'sinhnhat', {
      type: 'select',
      options: Object.entries(SAMPLE_KINDS),
    }),
    formCell('km_soCC', 'Số chứng chỉ', shown?.soCC),
    formHeading('Lấy mẫu 3 vị trí (Phụ lục 3j)'),
    formCell('km_v1', '1 — sâu ¼ (ml)', shown?.mau?.v1, { ...num, ...bounds(TAKEN_FIELDS, 'v1') }),
    formCell('km_v2', '2 — sâu ½ (ml)', shown?.mau?.v2, { ...num, ...bounds(TAKEN_FIELDS, 'v2') }),
    formCell('km_v3', '3 — sâu ¾ (ml)', shown?.mau?.v3, { ...num, ...bounds(TAKEN_FIELDS, 'v3') }),
    formCell('km_nguoiLay', 'Người lấy mẫu', shown?.mau?.nguoiLay),
    formCell('km_giamSat', 'Người giám sát', shown?.mau?.giamSat),
    formHeading('Kết quả kiểm nghiệm'),
    formCell('km_ph', 'pH', shown?.ph, { ...num, ...may('ph') }),
    formCell('km_mg', 'Mg (ppm)', shown?.mg, { ...num, ...may('mg') }),
    formCell('km_vfa', 'VFA', shown?.vfa, { ...num, ...may('vfa') }),
    formCell('km_koh', 'KOH', shown?.koh, { ...num, ...may('koh') }),
    formCell('km_nh3', 'NH₃ (%)', shown?.nh3, { ...num, ...may('nh3') }),
    formCell('km_tsc', 'TSC (%)', shown?.tsc, { ...num, ...may('tsc') }),
    formCell('km_drc', 'DRC (%)', shown?.drc, { ...num, ...may('drc') }),
    formCell('km_mst', 'MST (giây)', shown?.mst, { ...num, ...may('mst') }),
    formCell('km_nhot', 'Độ nhớt (cP)', shown?.nhot, { ...num, ...may('nhot'), hint: 'nếu KH yêu cầu' }),
    formCell('km_nguoi', 'Kiểm nghiệm viên', shown?.nguoiTest),
    formCell('km_ghi', 'Ghi chú', shown?.ghiChu, { wide: true }),
  ]
  // The result as it was when the form opened travels with the save and is the base for finding
  // what was changed. The key names lot and entry; for a new result its last part is empty.
  moModal(`Kiểm nghiệm lô ${lot.code} (bồn ${lot.bon})`, body, {
    save: () => saveResult(lotId, knId, shown),
    failed,
    kept: `kn/${lotId}/${knId}`,
  })
}

/**
 * The pair of row and shown tells what is meant: a row alone is a new entry, a row with shown is a
 * change, and null with shown is a removal.
 */
interface LotEntry {
  lot: string
  map: 'kn' | 'xuLy'
  id: string
  /** Null takes it away. */
  row: LotResult | Adjustment | null
  shown?: LotResult | Adjustment
}
/** Changes one entry as it is stored at that moment; the lot never holds less than nothing by it. */
export const changeEntry = workOf(
  'mucLo',
  async (transaction, { lot: lotId, map, id, row, shown }: LotEntry, { late, stamps, both }) => {
    const lot = await lotIn(transaction, lotId)
    const stored = lot[map]?.[id]
    // A new entry that is stored already, or a removal whose entry is gone, has been done before.
    // Returning quietly makes it harmless to send the same work twice.
    if (row ? stored && !shown : !stored) return // it has arrived before
    // Only a change gets this far without a stored entry. Writing it would bring back what
    // somebody else has removed.
    if (!stored && shown) throw new DeletedMeanwhile()
    if (!row) mustBeAsSeen(stored!, shown!, late)
    // A change carries only the fields that differ from what was shown, a new entry carries its
    // whole row. Laid over the stored entry below, it leaves alone what others have changed in
    // other fields meanwhile.
    const changes = row && shown ? changesOf(row, shown) : row
    if (changes && shown)
      both(enteredByBoth(stored!, shown, changes, map === 'kn' ? LOT_RESULT_FIELDS : ADJUSTMENT_FIELDS))
    const next = changes && { ...withChanges(stored, changes), ...stamps }
    // The stock already counts the old entry, so only the difference matters. With 250 kg in
    // stock, turning −200 into −500 is a change of −300 and would leave −50, which is refused
    // unless TOLERANCE covers it. Removing an entry of +300 is the same −300, as the new amount is
    // then 0. A change upwards is never refused, even if the lot stands below zero.
    if (map === 'xuLy') {
      const { ton } = tonLo(lot)
      const [after, before] = [next, stored].map((one) => (one as Adjustment | null | undefined)?.kgThayDoi ?? 0)
      const kg = after! - before!
      if (kg < 0 && ton + kg < -TOLERANCE)
        throw new Refused(`KL giảm (${fmtKg(kg)}) vượt tồn của lô (${fmtKg(ton)} kg)`)
    } else if (next) {
      // The time of entry is taken from the stored result if there is one, so a correction does
      // not make an old result look newly entered.
      const result = { ...(next as LotResult), taoLuc: enteredAt((stored as LotResult | undefined) ?? next) }
      if (shown) {
        // A result of the quality laboratory that was changed here is the factory's own.
        delete result.pkn
        delete result.nguon
      }
      // The whole result is written, as it was merged with the stored one above. FieldPath takes
      // the id as one name, so a dot in it could not split the path.
      return void transaction.update(lotRef(lotId), new FieldPath(map, id), result)
    }
    // Reached by treatments and by the removal of a test result. Without a next entry the field
    // itself is deleted, so no null stays behind in the map.
    transaction.update(lotRef(lotId), new FieldPath(map, id), next ?? deleteField())
  },
)

/** Nobody tests or treats a lot before its first latex came; a day that stood there before stays. */
function early(id: string, day: string, before?: string) {
  // Days are compared as text, which works for the year-month-day form of a date cell. If the
  // first intake was on the 5th, a new entry of the 4th is refused, while one that already stood
  // on the 4th may be saved again. For an unknown lot the first day is empty and no day lies
  // before it.
  const lot = loById(id)
  const first = lot ? firstDayOf(lot) : ''
  return day !== before && day < first
    ? `Ngày ${showDay(day)} trước ngày lô ${lot!.code} bắt đầu nạp (${showDay(first)})`
    : ''
}

async function saveResult(lotId: string, knId: string, shown?: LotResult) {
  const row: LotResult = {
    ngay: valueIn('km_ngay'),
    loaiMau: valueIn('km_loai') as LotResult['loaiMau'],
    soCC: textIn('km_soCC'),
    ph: numberIn('km_ph'),
    mg: numberIn('km_mg'),
    vfa: numberIn('km_vfa'),
    koh: numberIn('km_koh'),
    nh3: numberIn('km_nh3'),
    tsc: numberIn('km_tsc'),
    drc: numberIn('km_drc'),
    mst: numberIn('km_mst'),
    nhot: numberIn('km_nhot'),
    nguoiTest: textIn('km_nguoi'),
    ghiChu: textIn('km_ghi'),
    mau: {
      v1: numberIn('km_v1'),
      v2: numberIn('km_v2'),
      v3: numberIn('km_v3'),
      nguoiLay: textIn('km_nguoiLay'),
      giamSat: textIn('km_giamSat'),
    },
  }
  if (!row.ngay) return refuse('Chọn ngày kiểm')
  const tooEarly = early(lotId, row.ngay, shown?.ngay)
  if (tooEarly) return refuse(tooEarly)
  // Compared only when both were measured. A TSC of 60.2 with a DRC of 60.5 is refused; either one
  // alone passes.
  if (typeof row.tsc === 'number' && typeof row.drc === 'number' && row.drc > row.tsc)
    return refuse('DRC không thể lớn hơn TSC')
  // The id is made here and not in the transaction. If the same work is run again, it finds its
  // own entry under that id and adds no second one.
  const sent = await changeEntry({ lot: lotId, map: 'kn', id: knId || newCode('k'), row, shown })
  saySaved(!!sent, 'Đã lưu kết quả kiểm nghiệm')
  return true
}

const removeEntry = async (entry: Omit<LotEntry, 'row'>) =>
  !!(await changeEntry({ ...entry, row: null }, `Xoá một mục của lô ${loById(entry.lot)?.code ?? ''}`))

async function xoaKN(lotId: string, knId: string) {
  const lot = loById(lotId)
  const result = lot?.kn?.[knId]
  // The right to remove this very entry is tried first. Only without it is the general right to
  // delete asked for, and that check also tells the person of a refusal.
  if (!(mayRemove(result, 'bon') || mayOrRefuse('delete', 'bon'))) return
  const held = result && resultHeld(lot, result, today())
  if (held) return void refuse(held)
  await askAndRemove(
    'Xoá kết quả kiểm nghiệm này?',
    () => removeEntry({ lot: lotId, map: 'kn', id: knId, shown: result }),
    { failed },
  )
}

// ---- treatments, with or without a change of the stock

function moXL(id: string, xlId = '') {
  const lot = loById(id)
  const shown = lot?.xuLy?.[xlId]
  if (!lot || (xlId && !shown) || !mayOrRefuse(xlId ? 'edit' : 'create', 'bon')) return
  // An existing row shows the person stored with it, even if that is empty. Only a new row
  // proposes whoever is signed in.
  const body = () => [
    formCell('xl_ngay', 'Ngày', shown?.ngay ?? today(), { type: 'date', ...bounds(ADJUSTMENT_FIELDS, 'ngay') }),
    formCell('xl_kg', 'Thay đổi khối lượng (kg)', shown?.kgThayDoi, {
      type: 'kg',
      signed: true,
      hint: '− giảm, + tăng; trống = không đổi',
      ...bounds(ADJUSTMENT_FIELDS, 'kgThayDoi'),
    }),
    formCell('xl_hoaChat', 'Hóa chất dùng', shown?.hoaChat),
    formCell('xl_noiDung', 'Nội dung xử lý', shown?.noiDung, { type: 'textarea', wide: true }),
    formCell('xl_nguoi', 'Người thực hiện', shown ? shown.nguoi : signedInPerson().ten),
  ]
  // The stock in the heading is that of the moment of opening. Whether a decrease still fits is
  // decided in changeEntry against the stored lot.
  moModal(`Xử lý / điều chỉnh lô ${lot.code} (bồn ${lot.bon}, tồn ${fmtKg(tonLo(lot).ton)} kg)`, body, {
    save: () => saveAdjustment(id, xlId, shown),
    failed,
    kept: `xuLy/${id}/${xlId}`,
  })
}

async function saveAdjustment(id: string, xlId = '', shown?: Adjustment) {
  const kg = amountIn('xl_kg')
  const row: Adjustment = {
    ngay: valueIn('xl_ngay'),
    kgThayDoi: kg,
    hoaChat: textIn('xl_hoaChat'),
    noiDung: textIn('xl_noiDung'),
    nguoi: textIn('xl_nguoi'),
  }
  if (!row.ngay || !row.noiDung) return refuse('Nhập ngày và nội dung xử lý')
  const tooEarly = early(id, row.ngay, shown?.ngay)
  if (tooEarly) return refuse(tooEarly)
  // Text that is no amount must not be taken for an empty cell, which means that the stock does
  // not change.
  if (textIn('xl_kg') && kg === null) return refuse('Khối lượng thay đổi không phải là số')
  saySaved(!!(await changeEntry({ lot: id, map: 'xuLy', id: xlId || newCode('l'), row, shown })), 'Đã ghi xử lý')
  return true
}

async function xoaXL(id: string, xlId: string) {
  const shown = loById(id)?.xuLy?.[xlId]
  if (!shown || !(mayRemove(shown, 'bon') || mayOrRefuse('delete', 'bon'))) return
  const kg = shown.kgThayDoi ? ` (${fmtKg(shown.kgThayDoi)} kg)` : ''
  // Latex pumped from one tank to another stands as a line in each of the two lots. Only the line
  // at hand is removed, so the question names the other one for the person to remove as well.
  const other = otherLine(shown, id, TabLyTam._lots)
  const both = other
    ? ` Lô ${other.lot.code} có dòng ${fmtKg(other.kg)} kg ngày ${showDay(other.ngay)}: nếu là một lần bơm sang bồn khác thì xoá cả dòng đó.`
    : ''
  const question = `Xoá dòng xử lý "${shown.noiDung ?? ''}"${kg} ngày ${showDay(shown.ngay)}?${both}`
  await askAndRemove(question, () => removeEntry({ lot: id, map: 'xuLy', id: xlId, shown }), { failed })
}

// The views call these by name, for example operation('moKN') or the target buttons with
// 'doiTTLo'. A name changed here has to be changed there too, as the buttons look it up only as
// text.
addToWorkbook({
  doiTTLo,
  suaMaLo,
  _luuMaLo: saveLotCode,
  moKN,
  _luuKN: saveResult,
  xoaKN,
  moXL,
  _luuXL: saveAdjustment,
  xoaXL,
})
