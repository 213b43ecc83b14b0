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
import { ADJUSTMENT_HELD, LOT_RESULT_HELD, STORAGE_LOT_HELD, TAKEN_HELD } from '#records/latex-workbook-held'
import { enteredAt } from '#sanxuat/lytam/core/lot-tests'
import { fmtKg } from '#sanxuat/lytam/core/numbers'
import { firstDayOf, ngaySinhNhat, tonLo } from '#sanxuat/lytam/core/stock'
import { _kl, _n, _o, _s, _v, dmy, moModal, refuse, Refused, section } from '#sanxuat/lytam/cells'
import { TOLERANCE } from '#sanxuat/lytam/exports'
import { lotIn, lotsIn } from '#sanxuat/lytam/fills'
import { Gone } from '#sanxuat/late-entry'
import { workOf } from '#sanxuat/late-work'
import { lotIdOf, resultHeld, statusFault } from '#sanxuat/lytam/lot-rules'
import { otherLine } from '#sanxuat/lytam/mixed'
import { removing, told } from '#sanxuat/lytam/parts'
import { LOAI_MAU, TT_LO } from '#sanxuat/lytam/specification'
import { changedBy, changesOf, enteredByBoth, mustBeAsSeen } from '#sanxuat/lytam/rows'
import {
  addToWorkbook,
  chan,
  idMoi,
  loById,
  lotRef,
  lotsOfTank,
  mayRemove,
  nguoi,
  TabLyTam,
} from '#sanxuat/lytam/workbook'
import { today } from '#utils/dates'
import { collection, db, deleteField, FieldPath, getDocsFromServer, query, serverTimestamp, where } from '#utils/db'
import { codeIn } from '#utils/documents/declared'
import { codeKey } from '#utils/text'

const failed = 'Lỗi: '
function trouble(error: unknown) {
  if (error instanceof Refused) return refuse(error.message)
  console.error('[LyTam]', error)
  return refuse(failed + reasonOf(error))
}

// ---- status

function question({ bon, code, nhap, ...lot }: StorageLot, target: LotStatus) {
  if (target === 'day')
    return `Chốt ĐẦY bồn ${bon} (lô ${code}, ${fmtKg(tonLo({ ...lot, nhap }).ton)} kg)? Sau đó không nạp thêm; ngày sinh nhật ${dmy(ngaySinhNhat(nhap))} là mốc kiểm 7 ngày/lần.`
  if (target === 'nap') return `Mở lại nạp cho lô ${code}?`
  if (target === 'het')
    return `Kết thúc lô ${code}? Bồn ${bon} sẽ trống, sẵn sàng nhận lô mới (nhớ vệ sinh, phun Formol 5–10%).`
  return `Mở lại lô ${code}?`
}

interface StatusChange {
  id: string
  from: LotStatus
  target: LotStatus
  day: string
  /** Lots of its tank, also one that somebody has just opened there. */
  tank: string[]
}
const changeStatus = workOf('ttLo', async (transaction, { id, from, target, day, tank }: StatusChange, { late }) => {
  const lot = await lotIn(transaction, id)
  if (lot.status === target) return // it has arrived before
  if (late && lot.status !== from)
    throw new Refused(`Lô ${lot.code} vừa được người khác chuyển: ${TT_LO[lot.status].toLowerCase()}`)
  const others = lot.status === 'het' ? await lotsIn(transaction, tank) : []
  const refused = statusFault(lot, target, others)
  if (refused) throw new Refused(refused)
  transaction.update(lotRef(id), {
    status: target,
    capNhatLuc: serverTimestamp(),
    ...(target === 'day' && !lot.ngayDay ? { ngayDay: day } : {}),
    ...(target === 'nap' ? { ngayDay: null } : {}),
    ...(target === 'het' ? { ngayKetThuc: day } : {}),
  })
})

export async function doiTTLo(id: string, target: LotStatus) {
  const shown = loById(id)
  if (!shown || !chan('edit', 'bon')) return
  const day = TabLyTam._ngay
  const problem = statusFault(shown, target, TabLyTam._lots)
  if (problem) return void refuse(problem)
  if (!(await ask({ title: question(shown, target) }))) return
  try {
    const known = await lotsOfTank(shown.bon)
    const tank = [...known.map((one) => one.id), lotIdOf(shown.bon, day, known).id]
    const sent = await changeStatus({ id, from: shown.status, target, day, tank }, `Lô ${shown.code}: ${TT_LO[target]}`)
    told(!!sent, `Đã cập nhật lô ${shown.code}`)
  } catch (error) {
    trouble(error)
  }
}

// ---- code

function suaMaLo(id: string) {
  const lot = loById(id)
  if (!lot || !chan('edit', 'bon')) return
  const body = () => [
    _o('loMa', 'Mã lô', lot.code, { hint: 'theo QĐ-QLCL-23' }),
    _o('loGhi', 'Ghi chú', lot.ghiChu, { wide: true }),
  ]
  moModal(`Lô bồn ${lot.bon}`, body, { save: () => _luuMaLo(id, lot), failed })
}

async function _luuMaLo(id: string, shown: StorageLot) {
  const code = codeIn(STORAGE_LOT_HELD, 'code', _v('loMa'), shown.code)
  if (!code) return refuse('Mã lô không được trống')
  if (code !== shown.code) {
    const sameYear = [where('factory', '==', FAC), where('nam', '==', Number(shown.nam))]
    const { docs } = await getDocsFromServer(query(collection(db, STORAGE_LOTS), ...sameYear))
    if (docs.some((one) => one.id !== id && codeKey(one.data().code) === codeKey(code)))
      return refuse(`Mã lô ${code} đã dùng trong năm`)
  }
  const ids: Record<string, string> = { code: 'loMa', ghiChu: 'loGhi' }
  const mine = { code, ghiChu: _s('loGhi') }
  return saveForm({ at: lotRef(id), shown, mine, idOf: (name) => ids[name], done: 'Đã lưu' })
}

// ---- test results

function moKN(lotId: string, knId = '') {
  const lot = loById(lotId)
  const shown = lot?.kn?.[knId]
  if (!lot || (knId && !shown) || !chan(knId ? 'edit' : 'create', 'bon')) return
  const held = shown && resultHeld(lot, shown, today())
  if (held) return void refuse(held)
  const num = { type: 'num' } as const
  const may = (field: keyof LotResult) => bounds(LOT_RESULT_HELD, field)
  const body = () => [
    _o('km_ngay', 'Ngày kiểm', shown?.ngay ?? today(), { type: 'date', ...may('ngay') }),
    _o('km_loai', 'Loại mẫu', shown?.loaiMau ?? 'sinhnhat', { type: 'select', options: Object.entries(LOAI_MAU) }),
    _o('km_soCC', 'Số chứng chỉ', shown?.soCC),
    section('Lấy mẫu 3 vị trí (Phụ lục 3j)'),
    _o('km_v1', '1 — sâu ¼ (ml)', shown?.mau?.v1, { ...num, ...bounds(TAKEN_HELD, 'v1') }),
    _o('km_v2', '2 — sâu ½ (ml)', shown?.mau?.v2, { ...num, ...bounds(TAKEN_HELD, 'v2') }),
    _o('km_v3', '3 — sâu ¾ (ml)', shown?.mau?.v3, { ...num, ...bounds(TAKEN_HELD, 'v3') }),
    _o('km_nguoiLay', 'Người lấy mẫu', shown?.mau?.nguoiLay),
    _o('km_giamSat', 'Người giám sát', shown?.mau?.giamSat),
    section('Kết quả kiểm nghiệm'),
    _o('km_ph', 'pH', shown?.ph, { ...num, ...may('ph') }),
    _o('km_mg', 'Mg (ppm)', shown?.mg, { ...num, ...may('mg') }),
    _o('km_vfa', 'VFA', shown?.vfa, { ...num, ...may('vfa') }),
    _o('km_koh', 'KOH', shown?.koh, { ...num, ...may('koh') }),
    _o('km_nh3', 'NH₃ (%)', shown?.nh3, { ...num, ...may('nh3') }),
    _o('km_tsc', 'TSC (%)', shown?.tsc, { ...num, ...may('tsc') }),
    _o('km_drc', 'DRC (%)', shown?.drc, { ...num, ...may('drc') }),
    _o('km_mst', 'MST (giây)', shown?.mst, { ...num, ...may('mst') }),
    _o('km_nhot', 'Độ nhớt (cP)', shown?.nhot, { ...num, ...may('nhot'), hint: 'nếu KH yêu cầu' }),
    _o('km_nguoi', 'Kiểm nghiệm viên', shown?.nguoiTest),
    _o('km_ghi', 'Ghi chú', shown?.ghiChu, { wide: true }),
  ]
  moModal(`Kiểm nghiệm lô ${lot.code} (bồn ${lot.bon})`, body, {
    save: () => _luuKN(lotId, knId, shown),
    failed,
    kept: `kn/${lotId}/${knId}`,
  })
}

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
    if (row ? stored && !shown : !stored) return // it has arrived before
    if (!stored && shown) throw new Gone()
    if (!row) mustBeAsSeen(stored!, shown!, late)
    const changes = row && shown ? changesOf(row, shown) : row
    if (changes && shown) both(enteredByBoth(stored!, shown, changes, map === 'kn' ? LOT_RESULT_HELD : ADJUSTMENT_HELD))
    const next = changes && { ...changedBy(stored, changes), ...stamps }
    if (map === 'xuLy') {
      const { ton } = tonLo(lot)
      const [after, before] = [next, stored].map((one) => (one as Adjustment | null | undefined)?.kgThayDoi ?? 0)
      const kg = after! - before!
      if (kg < 0 && ton + kg < -TOLERANCE)
        throw new Refused(`KL giảm (${fmtKg(kg)}) vượt tồn của lô (${fmtKg(ton)} kg)`)
    } else if (next) {
      const result = { ...(next as LotResult), taoLuc: enteredAt((stored as LotResult | undefined) ?? next) }
      if (shown) {
        // A result of the quality laboratory that was changed here is the factory's own.
        delete result.pkn
        delete result.nguon
      }
      return void transaction.update(lotRef(lotId), new FieldPath(map, id), result)
    }
    transaction.update(lotRef(lotId), new FieldPath(map, id), next ?? deleteField())
  },
)

/** Nobody tests or treats a lot before its first latex came; a day that stood there before stays. */
function early(id: string, day: string, before?: string) {
  const lot = loById(id)
  const first = lot ? firstDayOf(lot) : ''
  return day !== before && day < first ? `Ngày ${dmy(day)} trước ngày lô ${lot!.code} bắt đầu nạp (${dmy(first)})` : ''
}

async function _luuKN(lotId: string, knId: string, shown?: LotResult) {
  const row: LotResult = {
    ngay: _v('km_ngay'),
    loaiMau: _v('km_loai') as LotResult['loaiMau'],
    soCC: _s('km_soCC'),
    ph: _n('km_ph'),
    mg: _n('km_mg'),
    vfa: _n('km_vfa'),
    koh: _n('km_koh'),
    nh3: _n('km_nh3'),
    tsc: _n('km_tsc'),
    drc: _n('km_drc'),
    mst: _n('km_mst'),
    nhot: _n('km_nhot'),
    nguoiTest: _s('km_nguoi'),
    ghiChu: _s('km_ghi'),
    mau: {
      v1: _n('km_v1'),
      v2: _n('km_v2'),
      v3: _n('km_v3'),
      nguoiLay: _s('km_nguoiLay'),
      giamSat: _s('km_giamSat'),
    },
  }
  if (!row.ngay) return refuse('Chọn ngày kiểm')
  const tooEarly = early(lotId, row.ngay, shown?.ngay)
  if (tooEarly) return refuse(tooEarly)
  if (typeof row.tsc === 'number' && typeof row.drc === 'number' && row.drc > row.tsc)
    return refuse('DRC không thể lớn hơn TSC')
  const sent = await changeEntry({ lot: lotId, map: 'kn', id: knId || idMoi('k'), row, shown })
  told(!!sent, 'Đã lưu kết quả kiểm nghiệm')
  return true
}

const removeEntry = async (entry: Omit<LotEntry, 'row'>) =>
  !!(await changeEntry({ ...entry, row: null }, `Xoá một mục của lô ${loById(entry.lot)?.code ?? ''}`))

async function xoaKN(lotId: string, knId: string) {
  const lot = loById(lotId)
  const result = lot?.kn?.[knId]
  if (!(mayRemove(result, 'bon') || chan('delete', 'bon'))) return
  const held = result && resultHeld(lot, result, today())
  if (held) return void refuse(held)
  await removing(
    'Xoá kết quả kiểm nghiệm này?',
    () => removeEntry({ lot: lotId, map: 'kn', id: knId, shown: result }),
    { failed },
  )
}

// ---- treatments, with or without a change of the stock

function moXL(id: string, xlId = '') {
  const lot = loById(id)
  const shown = lot?.xuLy?.[xlId]
  if (!lot || (xlId && !shown) || !chan(xlId ? 'edit' : 'create', 'bon')) return
  const body = () => [
    _o('xl_ngay', 'Ngày', shown?.ngay ?? today(), { type: 'date', ...bounds(ADJUSTMENT_HELD, 'ngay') }),
    _o('xl_kg', 'Thay đổi khối lượng (kg)', shown?.kgThayDoi, {
      type: 'kg',
      signed: true,
      hint: '− giảm, + tăng; trống = không đổi',
      ...bounds(ADJUSTMENT_HELD, 'kgThayDoi'),
    }),
    _o('xl_hoaChat', 'Hóa chất dùng', shown?.hoaChat),
    _o('xl_noiDung', 'Nội dung xử lý', shown?.noiDung, { type: 'textarea', wide: true }),
    _o('xl_nguoi', 'Người thực hiện', shown ? shown.nguoi : nguoi().ten),
  ]
  moModal(`Xử lý / điều chỉnh lô ${lot.code} (bồn ${lot.bon}, tồn ${fmtKg(tonLo(lot).ton)} kg)`, body, {
    save: () => _luuXL(id, xlId, shown),
    failed,
    kept: `xuLy/${id}/${xlId}`,
  })
}

async function _luuXL(id: string, xlId = '', shown?: Adjustment) {
  const kg = _kl('xl_kg')
  const row: Adjustment = {
    ngay: _v('xl_ngay'),
    kgThayDoi: kg,
    hoaChat: _s('xl_hoaChat'),
    noiDung: _s('xl_noiDung'),
    nguoi: _s('xl_nguoi'),
  }
  if (!row.ngay || !row.noiDung) return refuse('Nhập ngày và nội dung xử lý')
  const tooEarly = early(id, row.ngay, shown?.ngay)
  if (tooEarly) return refuse(tooEarly)
  if (_s('xl_kg') && kg === null) return refuse('Khối lượng thay đổi không phải là số')
  told(!!(await changeEntry({ lot: id, map: 'xuLy', id: xlId || idMoi('l'), row, shown })), 'Đã ghi xử lý')
  return true
}

async function xoaXL(id: string, xlId: string) {
  const shown = loById(id)?.xuLy?.[xlId]
  if (!shown || !(mayRemove(shown, 'bon') || chan('delete', 'bon'))) return
  const kg = shown.kgThayDoi ? ` (${fmtKg(shown.kgThayDoi)} kg)` : ''
  const other = otherLine(shown, id, TabLyTam._lots)
  const both = other
    ? ` Lô ${other.lot.code} có dòng ${fmtKg(other.kg)} kg ngày ${dmy(other.ngay)}: nếu là một lần bơm sang bồn khác thì xoá cả dòng đó.`
    : ''
  const question = `Xoá dòng xử lý "${shown.noiDung ?? ''}"${kg} ngày ${dmy(shown.ngay)}?${both}`
  await removing(question, () => removeEntry({ lot: id, map: 'xuLy', id: xlId, shown }), { failed })
}

addToWorkbook({ doiTTLo, suaMaLo, _luuMaLo, moKN, _luuKN, xoaKN, moXL, _luuXL, xoaXL })
