// The form of a filling of a transfer tank: what it needs of ammonia and chemicals, and what is asked before it is saved.
import { html, nothing } from 'lit-html'
import { ask } from '#components/dialog'
import { bounds } from '#components/forms/stands'
import { takenBeside } from '#eudr/containers/core/beside'
import type { LatexKind, TransferRow } from '#records/latex-workbook'
import { TRANSFER_HELD } from '#records/latex-workbook-held'
import { datCT, textCT } from '#sanxuat/lytam/core/limits'
import { _tcKg } from '#sanxuat/lytam/core/masses'
import { fmt, fmtKg, tron } from '#sanxuat/lytam/core/numbers'
import { tonLo } from '#sanxuat/lytam/core/stock'
import { gioChuan } from '#sanxuat/lytam/core/times'
import { ddTheoTyLe, farFromNeeded, nh3CanSac, tyLeTuDd } from '#sanxuat/lytam/core/treatment'
import { _kl, _n, _o, _s, _v, dmy, fill, moModal, refuse, section, toast } from '#sanxuat/lytam/cells'
import { AHEAD } from '#sanxuat/core/clock'
import { lotToFill, takesKind } from '#sanxuat/lytam/lot-rules'
import { removing, told } from '#sanxuat/lytam/parts'
import {
  KINDS,
  N_BON,
  N_TC,
  NONG_DO_LAURAT,
  NONG_DO_TMTD,
  specOf,
  tenLoai,
  TOLERANCE,
  TT_LO,
  TY_TRONG,
} from '#sanxuat/lytam/specification'
import { moveTransfer, removeTransfer, saveTransfer } from '#sanxuat/lytam/transfers'
import { twinOf } from '#sanxuat/lytam/twins'
import {
  addToWorkbook,
  chan,
  findRow,
  hang,
  idMoi,
  lists,
  loById,
  loMoCuaBon,
  lotsOfTank,
  mayRemove,
  nguoi,
  TabLyTam,
} from '#sanxuat/lytam/workbook'
import { addDays, minutesOf, thisMoment, timeNow, today } from '#utils/dates'

/** The storage tanks with what they hold. */
export function _optBon() {
  const tanks = Array.from({ length: N_BON }, (_, at) => {
    const lot = loMoCuaBon(at + 1)
    const holds = lot
      ? `lô ${lot.code} · ${tenLoai(lot.loai)} · ${TT_LO[lot.status]} · tồn ${fmtKg(tonLo(lot).ton)} kg`
      : lists.lots === 'known'
        ? 'trống (mở lô mới)'
        : 'đang tải lô…'
    return [at + 1, `Bồn ${at + 1} — ${holds}`] as const
  })
  return [['', '— chọn bồn tồn trữ —'] as const, ...tanks]
}

const kindNow = (): LatexKind => (_v('tLoai') === 'LA' ? 'LA' : 'HA')
const num = { type: 'num' } as const
const kg = { type: 'kg' } as const
const held = (field: keyof TransferRow) => bounds(TRANSFER_HELD, field)

function massNow() {
  const [weighed, litres] = [_kl('tKg'), _kl('tLit')]
  return weighed ?? (litres === null ? null : litres * (_n('tTyTrong') ?? TY_TRONG))
}

interface Dose {
  name: string
  range: { min: number; max: number }
  strength: number
  cell: string
  unit: string
  decimals: number
}
function dose(m: number, { name, range, strength, cell, unit, decimals }: Dose) {
  const [low, high] = [range.min, range.max].map((share) => fmt(ddTheoTyLe(m, share, strength), decimals))
  const given = tyLeTuDd(m, _n(cell), strength)
  return html`<li>
    ${name} ${fmt(range.min, 3)}–${fmt(range.max, 3)}% (hoạt chất/KL mủ) ⇒ dd ${strength}%:
    <b>${low}–${high}</b> ${unit}${
      given === null
        ? nothing
        : html` · đang cho ${fmt(given, 4)}%
          ${datCT(given, range) ? nothing : html`<span class="k-st warn">ngoài khoảng QTCN</span>`}`
    }
  </li>`
}

/** What the filling needs of ammonia and chemicals. */
function _tcLive() {
  const m = massNow()
  if (m === null) return html`<p class="m-0">Nhập sản lượng (lít) để tự tính.</p>`
  const { nh3TC, laurat, tmtd } = specOf(kindNow())
  const first = _n('tNh3L1')
  const needed = first === null ? null : nh3CanSac(m, nh3TC, first)
  return html`<p class="mb-1">KL mủ ly tâm ≈ <b>${fmtKg(m)}</b> kg.</p>
    <ul class="m-0 ps-3">
      <li>
        NH₃ cần sạc để đạt ${fmt(nh3TC, 2)}%:
        ${
          needed === null
            ? 'nhập NH₃ lần 1'
            : html`<b>${fmt(needed, 1)}</b> kg
                <button type="button" class="btn btn-link py-0" @click=${() => _tcDien(needed)}>↓ điền</button>`
        }
        <span class="text-secondary">(m × (%yêu cầu − %đo) / 100)</span>
      </li>
      ${dose(m, { name: 'Amoni laurat', range: laurat, strength: NONG_DO_LAURAT, cell: 'tLaurat', unit: 'lít', decimals: 1 })}
      ${dose(m, { name: 'TMTD/ZnO', range: tmtd, strength: NONG_DO_TMTD, cell: 'tTmtd', unit: 'kg', decimals: 2 })}
    </ul>`
}

const _tcDien = (kg: number) => fill('tNh3BS', tron(kg, 1))

function secondCheck() {
  const limit = specOf(kindNow()).tc.nh3
  const passes = datCT(_n('tNh3L2'), limit)
  if (passes === null) return nothing
  return passes
    ? html`<span class="k-st ok">NH₃ lần 2 đạt ${textCT(limit)}%</span>`
    : html`<span class="k-st bad text-wrap"
        >NH₃ lần 2 ngoài ${textCT(limit)}% — điều chỉnh trước khi bơm lên bồn tồn trữ</span
      >`
}

export function moTC(id?: string) {
  if (!chan(id ? 'edit' : 'create')) return
  const day = TabLyTam._ngay
  const shown = findRow('tc', id)
  if (id && !shown) return
  const rows = () => hang('tc') // the day may still be loading
  const time = shown ? shown.gioDay : timeNow()
  const transferTanks = Array.from({ length: N_TC }, (_, at) => [at + 1, `Bồn TC ${at + 1}`] as const)
  const body = () => [
    _o('tStt', 'Thứ tự T.Chuyển', shown?.stt ?? rows().length + 1, { ...num, ...held('stt') }),
    _o('tBonTC', 'Bồn trung chuyển', shown?.bonTC ?? 1, { type: 'select', options: transferTanks }),
    _o('tLoai', 'Loại latex', shown?.loai ?? rows().at(-1)?.loai ?? 'HA', {
      type: 'select',
      options: KINDS.map((one) => [one, tenLoai(one)]),
    }),
    _o('tGio', 'Giờ đầy T.Chuyển', time, { type: 'time' }),
    _o('tLit', 'Sản lượng (lít)', shown?.lit, { ...kg, ...held('lit') }),
    _o('tTyTrong', 'Tỷ trọng (kg/lít)', shown?.tyTrong ?? TY_TRONG, { ...num, ...held('tyTrong') }),
    _o('tKg', 'Khối lượng cân thực (kg)', shown?.kgTay, { ...kg, ...held('kgTay'), hint: 'trống = lít × tỷ trọng' }),
    _o('tTsc', 'TSC nhanh (%)', shown?.tscNhanh, { ...num, ...held('tscNhanh') }),
    _o('tNh3L1', 'NH₃ lần 1 (%)', shown?.nh3L1, { ...num, ...held('nh3L1') }),
    section('Hóa chất bổ sung tại bồn trung chuyển'),
    html`<div class="col-12"><div class="card card-body" id="tCalc">${_tcLive()}</div></div>`,
    _o('tNh3BS', 'NH₃ bổ sung (kg)', shown?.nh3BoSung, { ...num, ...held('nh3BoSung') }),
    _o('tLaurat', 'Amoni laurat 10% (lít)', shown?.laurat, { ...num, ...held('laurat') }),
    _o('tTmtd', 'TMTD-ZnO 25% (kg)', shown?.tmtd, { ...num, ...held('tmtd') }),
    _o('tNh3L2', 'NH₃ lần 2 (%)', shown?.nh3L2, { ...num, ...held('nh3L2') }),
    html`<p class="col-12 m-0" id="tChk">${secondCheck()}</p>`,
    _o('tBonTT', 'Bơm lên bồn tồn trữ', shown?.bonTT, { type: 'select', options: _optBon(), wide: true }),
    _o('tCa', 'Ca trưởng (ký bàn giao)', shown ? shown.caTruong : nguoi().ten),
    id ? _o('tNgay', 'Thuộc sổ ngày', day, { type: 'date' }) : nothing,
    _o('tGhi', 'Ghi chú', shown?.ghiChu),
  ]
  moModal(`${id ? 'Sửa' : 'Thêm'} lượt bồn trung chuyển — ${dmy(day)}`, body, {
    save: () => luuTC(id, shown, day),
    kept: `tc/${day}/${id ?? ''}`,
  })
}

/** Latex weighs a little less than water: else litres or kilograms lack a digit. */
function farFromLitres({ lit, kgTay }: TransferRow) {
  const ratio = lit && kgTay ? kgTay / lit : 1
  return ratio > 0.8 && ratio < 1.1 ? '' : `${fmtKg(kgTay!)} kg cho ${fmtKg(lit!)} lít`
}

/** Of what was entered anew, the amounts that this latex cannot need. */
function farFromDoses(row: TransferRow, shown?: TransferRow) {
  const { nh3TC, laurat, tmtd } = specOf(row.loai)
  const m = _tcKg({ ...row, kg: null })
  const { nh3L1, nh3BoSung: ammonia = null } = row
  const middle = ({ min, max }: Dose['range'], strength: number) => ddTheoTyLe(m, (min + max) / 2, strength)
  const needed = nh3L1 == null ? null : nh3CanSac(m, nh3TC, nh3L1)
  return [
    ammonia !== shown?.nh3BoSung && farFromNeeded('NH₃ bổ sung', 'kg', ammonia, needed),
    row.laurat !== shown?.laurat &&
      farFromNeeded('Amoni laurat', 'lít', row.laurat ?? null, middle(laurat, NONG_DO_LAURAT)),
    row.tmtd !== shown?.tmtd && farFromNeeded('TMTD-ZnO', 'kg', row.tmtd ?? null, middle(tmtd, NONG_DO_TMTD)),
  ]
}

/** What has left was there: a filling that is lowered, moved or removed leaves its lot as much as is out. '' when it does. */
function belowNothing(shown: TransferRow | undefined, kg: number) {
  const lot = loById(shown?.loId)
  const ton = lot && tonLo(lot).ton - takenBeside(lot.packed) + kg - _tcKg(shown!)
  return !ton || ton >= -TOLERANCE || kg >= _tcKg(shown!)
    ? ''
    : `Lô ${lot.code} đã xuất nhiều hơn: sẽ thiếu ${fmtKg(-ton)} kg. Kiểm lại phiếu xuất, container và số nạp; đo được nhiều hơn thì ghi điều chỉnh cho lô trước.`
}

/**
 * After midnight the book of the new day opens, also to those who write down what the night has filled: that time has not come
 * yet. Once its lot has left, a filling can no longer go to its own day.
 */
export const isToCome = (day: string, time: string | null | undefined, now = thisMoment()) =>
  day === today(now) && (minutesOf(time) ?? 0) > minutesOf(timeNow(now))! + AHEAD

async function luuTC(id?: string, shown?: TransferRow, day = TabLyTam._ngay) {
  if (!chan(id ? 'edit' : 'create')) return false
  const row: TransferRow = {
    stt: _n('tStt'),
    bonTC: _s('tBonTC'),
    loai: kindNow(),
    gioDay: gioChuan(_v('tGio')) || null,
    lit: _kl('tLit'),
    tyTrong: _n('tTyTrong') ?? TY_TRONG,
    kgTay: _kl('tKg'),
    tscNhanh: _n('tTsc'),
    nh3L1: _n('tNh3L1'),
    nh3BoSung: _n('tNh3BS'),
    laurat: _n('tLaurat'),
    tmtd: _n('tTmtd'),
    nh3L2: _n('tNh3L2'),
    bonTT: _s('tBonTT'),
    caTruong: _s('tCa'),
    ghiChu: _s('tGhi'),
  }
  if (_v('tGio').trim() && !row.gioDay) return refuse('Giờ đầy không hợp lệ — gõ dạng 07:40')
  if (row.lit === null && row.kgTay === null) return refuse('Nhập sản lượng (lít) hoặc khối lượng (kg)')
  if (!row.bonTT) return refuse('Chọn bồn tồn trữ mủ được bơm lên')
  const odd = [farFromLitres(row), ...farFromDoses(row, shown)].filter(Boolean).join(' · ')
  if (odd && !(await ask({ title: `${odd}: có đúng không?`, yes: 'Vẫn lưu', no: 'Xem lại' }))) return false

  const to = _v('tNgay') || day
  const early = `Ngày ${dmy(day)} chưa tới ${row.gioDay}. Lượt của đêm qua ghi ở sổ ngày ${dmy(addDays(day, -1))}.`
  if (row.gioDay !== shown?.gioDay && isToCome(to, row.gioDay))
    if (!(await ask({ title: early, yes: 'Vẫn ghi', no: 'Xem lại' }))) return false

  const twin = !shown && day === TabLyTam._ngay && twinOf('tc', TabLyTam._doc.tc, id, row)
  const twice = `Sổ ngày này đã có ${twin || ''}. Vẫn ghi thêm?`
  if (twin && !(await ask({ title: twice, yes: 'Vẫn ghi', no: 'Xem lại' }))) return false

  const known = await lotsOfTank(row.bonTT)
  const stays = !!shown?.loId && shown.bonTT === row.bonTT
  if (!stays && !lotToFill(known, row.bonTT, day)) {
    const question = `Bồn ${row.bonTT} đang trống. Mở LÔ MỚI ${tenLoai(row.loai)} cho bồn ${row.bonTT} bắt đầu từ ngày ${dmy(day)}?`
    if (!(await ask({ title: question, yes: 'Mở lô mới' }))) return false
  }
  const target = stays ? known.find(({ id: lot }) => lot === shown.loId) : lotToFill(known, row.bonTT, day)
  if (target && target.loai !== row.loai && takesKind(target, stays)) {
    const question = `Lô ${target.code} ${stays ? 'mới có lượt này' : 'chưa có mủ'}. Đổi cả lô sang ${tenLoai(row.loai)}?`
    if (!(await ask({ title: question, yes: 'Đổi lô', no: 'Xem lại' }))) return false
  }
  const less = belowNothing(shown, stays ? _tcKg({ ...row, kg: null }) : 0)
  if (less) return refuse(less)
  const saved = await saveTransfer({ id: id ?? idMoi('t'), row, shown, day, lots: known.map((lot) => lot.id) })
  const lot = saved?.result?.lot
  if (id && to !== day) {
    const moved = await moveTransfer({ id, day, to }, `Lượt bồn trung chuyển sang ngày ${dmy(to)}`)
    told(!!moved, `Đã chuyển sang sổ ngày ${dmy(to)}`)
  } else told(!!saved, lot ? `Đã lưu — cộng vào lô ${lot.code} (bồn ${lot.bon})` : 'Đã lưu')
  return true
}

async function xoaTC(id: string) {
  const day = TabLyTam._ngay
  const row = findRow('tc', id)
  if (!row || !(mayRemove(row) || chan('delete'))) return
  const less = belowNothing(row, 0)
  if (less) return toast(less, 'error')
  const question = `Xoá lượt trung chuyển ${row.stt ?? ''} (${fmtKg(_tcKg(row))} kg) ngày ${dmy(day)}? Lô bồn ${row.bonTT ?? ''} sẽ trừ tương ứng.`
  await removing(
    question,
    async () => !!(await removeTransfer({ id, day, seen: row }, `Xoá lượt trung chuyển ${row.stt ?? ''}`)),
  )
}

addToWorkbook({ moTC, luuTC, xoaTC })
