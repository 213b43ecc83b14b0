// What the step lists of several registers share.
import { html } from 'lit-html'
import { redraw } from '#components/screens'
import type { FollowedRecord } from '#records/next-steps'
import { type Step, tickNote } from '#chatluong/next-steps/core/next-steps-rules'
import { deviceById, nameOfDevice } from '#chatluong/equipment/equipment'

/** "CB-03 — Cân phân tích"; '' for a device that is not in the register. */
export const deviceLabel = (id: string | undefined) => nameOfDevice(deviceById(id) ?? {})

/**
 * One duty for several records of a register, confirmed on any of them: `{ ma, ten, ...sharedDuty(ma, sheet, sheets) }`.
 * It stays a step to confirm until some record has its tick.
 */
export function sharedDuty<Row extends FollowedRecord & { maPhieu?: string }>(
  code: string,
  row: Row,
  rows: readonly Row[],
): Pick<Step<Row>, 'tay' | 'kiem'> {
  const other = row.buocTiep?.[code] ? undefined : rows.find(({ id, buocTiep }) => id !== row.id && buocTiep?.[code])
  if (!other) return { tay: true }
  return {
    kiem: () => ({ tt: 'xong', ghi: tickNote(other.buocTiep![code]!, `Đã xác nhận ở phiếu ${other.maPhieu}: `) }),
  }
}

/** "a · b": what is there. */
export const joinedByDots = (...parts: unknown[]) =>
  parts.filter(Boolean).map((part, at) => (at ? [' · ', part] : part))
export const endedMark = html`<b class="text-secondary">đã hết kỳ</b>`

/**
 * Readings are judged once: a sheet gets a new list with each change. A sheet that cannot be judged counts as one without
 * readings.
 */
export function judgedOnce<Sheet extends { dongDo: object }, Judged>(judge: (sheet: Sheet) => Judged[] | undefined) {
  const known = new WeakMap<object, Judged[]>()
  return (sheet: Sheet): Judged[] => {
    let all = known.get(sheet.dongDo)
    if (all) return all
    try {
      all = judge(sheet)
    } catch (error) {
      console.warn('[next steps]', error)
    }
    if (all) known.set(sheet.dongDo, all)
    return all ?? []
  }
}

/** Another register's records, also when nobody has opened it: it is read once. undefined: not read. */
export function registerRecords<Row>(
  open: () => Promise<{ loadAll: () => Promise<unknown> }>,
  list: () => readonly Row[] | undefined,
) {
  let asked: Promise<void> | undefined
  let read = false
  const load = async () => {
    try {
      read = (await (await open()).loadAll()) !== false
    } catch (error) {
      console.warn('[next steps]', error)
    }
    redraw()
  }
  return () => {
    asked ??= load()
    const rows = list() ?? []
    return read || rows.length ? rows : undefined
  }
}
