// The entry of a reading: what the instrument shows, and what that says once it is corrected.
import { html, nothing } from 'lit-html'
import type { Declaration } from '#records/declaration'
import type { EnvReading, EnvSheet } from '#records/laboratory-registers'
import {
  correctedReading,
  showReading,
  isLimited,
  areaLimits,
  MT_BUOI,
  quantities,
  showSpan,
  violations,
} from '#chatluong/registers/environment/core/environment-rules'
import { peopleNames } from '#chatluong/frame/organisation'
import { formDraft } from '#chatluong/register-frame/register-form'
import type { ReadingEntry } from '#chatluong/register-frame/reading-sheets'
import { me } from '#utils/me'
import { outOfUse } from './environment-store'
import { thisMoment, timeNow, today } from '#utils/dates'
import { readNumber } from '#utils/numbers'

/** The first slot of the day that is still open, from the present part of the day on. */
function nextSlot({ dongDo }: EnvSheet, day: string) {
  // Only the readings of the given day take up slots; the same slot on another day stays free.
  const taken = new Set(dongDo.filter(({ ngay }) => ngay === day).map(({ buoi }) => buoi))
  // The times are compared as text, which works for hours of two digits: "09:30" gives 1, "14:00"
  // gives 2, and "18:00" already gives 3.
  const now = timeNow() < '12:00' ? '1' : timeNow() < '18:00' ? '2' : '3'
  const slots = Object.keys(MT_BUOI)
  // Looks forward first, then back to the earliest open slot, and last settles for the present
  // one. With slots 1 to 3 at 14:00: if 2 is taken it offers 3, if 2 and 3 are taken it offers 1,
  // and if all are taken it offers 2 again.
  return slots.find((slot) => slot >= now && !taken.has(slot)) ?? slots.find((slot) => !taken.has(slot)) ?? now
}

/**
 * Holds the places of the corrected values in a new row, and lends its type to quyDoi, since
 * Object.fromEntries loses the names of the keys.
 */
const blank = { nhietDo: null, doAm: null }
/**
 * Turns each raw reading (read) into its corrected value (key) with the corrections in the sheet's
 * ts. Both preview and the final reading go through here, so what is shown is what gets recorded.
 */
const quyDoi = ({ ts }: EnvSheet, row: Pick<EnvReading, 'nhietDoDo' | 'doAmDo'>) =>
  Object.fromEntries(quantities.map((one) => [one.key, correctedReading(row[one.read], one, ts)])) as typeof blank

/**
 * Works on the draft without changing it. A correction is shown by its sign and its size, so −0.3
 * appears as "− 0,3" and not as "+ −0,3". A quantity not yet read has no line.
 */
function preview(sheet: EnvSheet, row: EnvReading) {
  const { ts } = sheet
  const limits = areaLimits(ts)
  // The corrected values must be spread last, or the nulls from the row would cover them and
  // nothing would be judged.
  const reading = { ...row, ...quyDoi(sheet, row) }
  const reasons = violations(reading, ts)
  const stopped = outOfUse(sheet)
  return html`<div role="status">
    ${stopped && html`<div class="alert alert-danger py-2 mb-2">⚠ ${stopped}</div>`}
    ${quantities.map((one) => {
      const { name, unit, key, read, correction, min, max } = one
      if (reading[read] === null) return nothing
      const more = limits[correction]
      return html`<div>
        ${name}: ${showReading(reading[read])} ${more < 0 ? '−' : '+'} ${showReading(Math.abs(more))} =
        <b>${showReading(reading[key])} ${unit}</b>
        ${isLimited(ts, one) ? html`<span class="text-secondary">(${showSpan(limits[min], limits[max])})</span>` : nothing}
      </div>`
    })}
    ${
      reasons.length
        ? html`<div class="alert alert-danger py-2 mt-2 mb-0">
            ⚠ <b>Ngoài ngưỡng:</b> ${reasons.join(' · ')}<br />Vẫn ghi được — nhưng phải điền ô <b>Xử lý</b>.
          </div>`
        : nothing
    }
  </div>`
}

/** °C beyond the room's limits: 270 was meant for 27,0. */
const MAX_DEGREES_OUTSIDE = 15

/**
 * Sets two bounds for the temperature: min and max for what the field can hold, and usual for what
 * is likely in this room.
 */
const heldBy = ({ ts }: EnvSheet): Declaration<Pick<EnvReading, 'nhietDoDo' | 'doAmDo'>> => {
  // With limits of 18 and 27 the usual range is 3 to 42, so 270 falls outside it though it is
  // below the maximum of 1200. With only the upper limit of 27 it is 12 to 42. With neither, it is
  // wider than min and max.
  const [least, most] = [readNumber(ts.tMin), readNumber(ts.tMax)]
  const degrees = { is: 'number', label: 'Số đọc nhiệt độ', unit: '°C', min: -100, max: 1200 } as const
  return {
    name: '',
    holds: {
      nhietDoDo: {
        ...degrees,
        usual: [
          (least ?? most ?? degrees.min) - MAX_DEGREES_OUTSIDE,
          (most ?? least ?? degrees.max) + MAX_DEGREES_OUTSIDE,
        ],
      },
      doAmDo: { is: 'number', label: 'Số đọc độ ẩm', unit: '%', min: 0, max: 100 },
    },
  }
}

/**
 * The form, the preview and the final reading share one row: what is typed into it is what the
 * other two see.
 */
export function readingEntry(now: () => EnvSheet): ReadingEntry<EnvReading> {
  const sheet = now()
  const { hanHC, tenKhuVuc } = sheet.ts
  // A sheet past its due date opens on its last valid day: due on 31 May and opened on 3 June, it
  // proposes 31 May.
  const ngay = hanHC && hanHC < today() ? hanHC : today()
  const row: EnvReading = {
    ngay,
    buoi: nextSlot(sheet, ngay),
    nhietDoDo: null,
    doAmDo: null,
    ...blank,
    nguoiGhi: me.name,
    xuLy: '',
    ghiLuc: '',
  }
  const people = peopleNames()
  return {
    title: `📝 Ghi nhận — ${tenKhuVuc}`,
    form: formDraft('mtGhi', row, undefined, heldBy(sheet)),
    fields: [
      { name: 'ngay', label: 'Ngày', kind: 'date', required: true, width: 'pair' },
      {
        name: 'buoi',
        label: 'Buổi',
        options: Object.entries(MT_BUOI).map(([value, label]) => ({ value, label })),
        width: 'pair',
      },
      { name: 'nhietDoDo', label: 'Số đọc nhiệt độ', kind: 'number', signed: true, unit: '°C', width: 'pair' },
      { name: 'doAmDo', label: 'Số đọc độ ẩm', kind: 'number', unit: '%', width: 'pair' },
    ],
    preview: () => preview(sheet, row),
    remarks: [
      { name: 'xuLy', label: 'Xử lý', kind: 'area', width: 'full' },
      { name: 'nguoiGhi', label: 'Người ghi', suggest: people, width: 'full' },
    ],
    // Builds a new object at the moment of saving: the corrected values replace the nulls still in
    // row, the texts are trimmed, and ghiLuc gets the present time.
    reading: () => ({
      ...row,
      ...quyDoi(sheet, row),
      nguoiGhi: row.nguoiGhi.trim(),
      xuLy: row.xuLy.trim(),
      ghiLuc: thisMoment().toISOString(),
    }),
  }
}
