// The entry of a control reading, and what it says about the device.
import { html, nothing } from 'lit-html'
import { typedNumber } from '#components/fields/number-field'
import type { ControlReading, ControlSheet } from '#records/laboratory-registers'
import { readingsInOrder } from '#chatluong/frame/core/readings'
import {
  conclude,
  correctedValue,
  dayOf,
  type RunRule,
  runRules,
  showValue,
} from '#chatluong/registers/stability/core/stability-rules'
import { deviceLabel } from '#chatluong/next-steps/next-steps-shared'
import { peopleNames } from '#chatluong/frame/organisation'
import { formDraft } from '#chatluong/register-frame/register-form'
import type { ReadingEntry } from '#chatluong/register-frame/reading-sheets'
import { me } from '#utils/me'
import { standardOutOfUse } from './stability-store'
import { thisMoment, today } from '#utils/dates'

export const ruleLines = (all: readonly RunRule[]) =>
  all.map(({ muc, chu }) => html`<div class=${muc === 'do' ? 'text-danger' : 'text-warning-emphasis'}>⚠ ${chu}</div>`)

const alerts = { '': 'alert-light', dat: 'alert-success', canhbao: 'alert-warning', khongdat: 'alert-danger' }

/**
 * The notice about the standard does not wait for a number. The reading is compared with null
 * instead of being tested for truth, so that a typed 0 still gets its verdict.
 */
function preview(sheet: ControlSheet, reading: number | null) {
  const stopped = standardOutOfUse(sheet)
  return html`${stopped && html`<div class="alert alert-danger py-2 mb-2" role="status">⚠ ${stopped}</div>`}
  ${reading === null ? nothing : verdict(sheet, reading)}`
}

/**
 * The correction comes before the judgement, since the limits apply to the corrected value. A
 * reading of 50.1 with ts.shc = -0.3 is judged as 49.8, and the sum is written out so that the
 * user can follow it. That value then joins the earlier readings for the run rules.
 */
function verdict(sheet: ControlSheet, reading: number) {
  const { ts } = sheet
  const value = correctedValue(reading, ts)
  const { ma, chu } = conclude(value, ts)
  return html`<div class="alert ${alerts[ma]} py-2 mb-0" role="status">
    ${ts.shc ? html`<div>${typedNumber(reading)} ${ts.shc < 0 ? '−' : '+'} ${typedNumber(Math.abs(ts.shc))} = ${showValue(value, ts)} ${ts.donVi}</div>` : nothing}
    <b>${chu || 'Mẫu không có giới hạn: không kết luận được'}</b>
    ${ruleLines(runRules([...readingsInOrder(sheet.dongDo, dayOf), { giaTri: value }], ts))}
  </div>`
}

/**
 * The sheet comes as a function, so that each preview counts the readings it holds by then. The
 * sample's copy and the device are taken once, at the start.
 */
export function controlEntry(now: () => ControlSheet): ReadingEntry<ControlReading> {
  const { ts, thietBiId } = now()
  const { hanDung } = ts
  // The proposed day stops at the sample's last day, because controlRefusal turns down anything
  // later. With hanDung 2026-06-02 and today 2026-06-10 it is 2026-06-02. Days compare as text,
  // which works for year-month-day.
  const row = {
    ngay: hanDung && hanDung < today() ? hanDung : today(),
    soDoc: null as number | null,
    nguoiKiem: me.name,
    xuLy: '',
  }
  return {
    title: `📝 ${deviceLabel(thietBiId)} — ${ts.chiTieuTen}`,
    form: formDraft('odDo', row),
    fields: [
      { name: 'ngay', label: 'Ngày', kind: 'date', required: true, width: 'pair' },
      {
        name: 'soDoc',
        label: 'Số đọc trên máy',
        kind: 'number',
        signed: true,
        unit: ts.donVi,
        required: true,
        width: 'pair',
      },
    ],
    preview: () => preview(now(), row.soDoc),
    remarks: [
      { name: 'xuLy', label: 'Xử lý', kind: 'area', width: 'full' },
      { name: 'nguoiKiem', label: 'Người kiểm', suggest: peopleNames(), width: 'full' },
    ],
    // Both numbers are kept: soDoc as read from the machine, giaTri with the correction. An empty
    // field becomes NaN, which controlRefusal does not accept as a number, so it asks for the
    // value.
    reading: () => ({
      ngay: row.ngay,
      soDoc: row.soDoc!,
      giaTri: row.soDoc === null ? Number.NaN : correctedValue(row.soDoc, ts),
      nguoiKiem: row.nguoiKiem.trim(),
      xuLy: row.xuLy.trim(),
      ghiLuc: thisMoment().toISOString(),
    }),
  }
}
