// Codes of tapping panels, "VA10.12022_D01" and for a secondary panel "VA10.12022_PD01", and what follows from them: the
// current period of a code, who stands in the way of a new panel, codes that break the rule, codes given twice.
import type { Panel } from '#records/panels'
import { dayOf, type StoredDate } from '#utils/dates'
import { byText, documentId } from '#utils/text'

/** The beginning of the codes of a lot's panels; the lot's own underscores become points. */
export const panelCodePrefix = (lot: string) => `${lot.trim().replace(/_/g, '.')}_`

/** Lot, P for a secondary panel, session and number. */
export const genMaPhanCao = (lot: string, secondary: boolean, session: string, ordinal: number | string) =>
  `${panelCodePrefix(lot)}${secondary ? 'P' : ''}${session.trim().toUpperCase()}${String(ordinal).trim().padStart(2, '0')}`

/** Main or secondary; '' for a group that is neither. */
export type PanelKind = 'chinh' | 'phu' | ''

export function panelKindOf({ nhom }: Pick<Panel, 'nhom'>): PanelKind {
  const group = (nhom ?? '').normalize('NFC').toLowerCase().trim()
  if (group.includes('phụ') || group === 'phu') return 'phu'
  return group.includes('chính') || group === 'chinh' ? 'chinh' : ''
}
export const panelKindNames: Record<PanelKind, string> = { phu: 'Phụ', chinh: 'Chính', '': '(chưa rõ)' }
/** What is stored in `nhom`. */
export const panelGroupNames = { phu: 'Phần phụ', chinh: 'Phần chính' } as const

/** Codes with the same key are one panel. */
export const panelKey = (code: string | undefined) => (code ?? '').trim().toUpperCase()

/** Id of the document that holds the panel's period from this day on; older records have others. */
export const panelPeriodId = (code: string, day: string) => documentId(`${code}__${day}`)

/** Does the panel wait for a tapper? */
export const isVacant = ({ idnhanvien, trongChoPhan }: Panel) => !idnhanvien || !!trongChoPhan

export const sessionOf = ({ idphiencao }: Panel) => (idphiencao ?? '').trim().toUpperCase()

/** A cell of a sheet as `YYYY-MM-DD`; a text that is no date stays as it was written, for the message about it. */
export const dayOrText = (cell: unknown) => dayOf(cell as StoredDate) || String(cell ?? '').trim()

/** As people count them: once next year's periods are imported, each panel has two. */
export const countPanels = (periods: readonly (Panel & { id: string })[]) =>
  new Set(periods.map(({ idvc_phancao, id }) => panelKey(idvc_phancao) || id)).size

/** The newest period of each code, by the code's key, with its first day; of equal ones the first. */
export function currentPeriods<Period extends Panel & { id: string }>(live: readonly Period[]) {
  const current = new Map<string, Period & { _ds: string }>()
  for (const panel of live) {
    const key = panelKey(panel.idvc_phancao) || panel.id
    const _ds = dayOf(panel.ngay_hieuluc)
    const known = current.get(key)
    if (!known || _ds > known._ds) current.set(key, { ...panel, _ds })
  }
  return current
}

/**
 * One period of each code: the one that runs on this day, else the newest. The next year's stand beside those that still run as
 * soon as they are imported.
 */
export function periodsOn<Period extends Panel & { id: string }>(live: readonly Period[], day: string): Period[] {
  const found = new Map<string, { period: Period; from: string; isBegun: boolean }>()
  // Thousands, before the first figures of the map: none is copied.
  for (const period of live) {
    const key = panelKey(period.idvc_phancao) || period.id
    const from = dayOf(period.ngay_hieuluc)
    const isBegun = from <= day
    const known = found.get(key)
    if (!known || (isBegun === known.isBegun ? from > known.from : isBegun)) found.set(key, { period, from, isBegun })
  }
  return [...found.values()].map(({ period }) => period)
}

export interface PlannedPanel {
  /** Panel code, lot, session and group. */
  ma: string
  malo: string
  phien: string
  nhom: string
  /** Worker code; empty for nobody. */
  worker?: string
  /** First day. */
  ngayHL: string
  /** The record that is being changed. */
  selfId?: string
}

/** What forbids to store the panel: its code is taken, or its tapper already has a main panel there. */
export function findPcConflict(
  { ma, malo, phien, nhom, worker, ngayHL, selfId }: PlannedPanel,
  live: readonly (Panel & { id: string })[],
  nameOf: (worker: string) => string,
): string | undefined {
  const name = (code: string | undefined) => (code ? nameOf(code) || code : '(chưa gán)')
  for (const panel of live) {
    const end = dayOf(panel.ngay_hethieuluc)
    if (panel.id === selfId || (end && end < ngayHL)) continue
    if (panel.idvc_phancao === ma) return `Mã "${ma}" đã tồn tại, đang thuộc công nhân ${name(panel.idnhanvien)}.`
    const hasMain =
      !!worker &&
      nhom === panelGroupNames.chinh &&
      panel.nhom === panelGroupNames.chinh &&
      panel.idnhanvien === worker &&
      panel.idvc_danhmuc_lo === malo &&
      panel.idphiencao === phien
    if (hasMain)
      return `Công nhân ${name(worker)} đã có phần CHÍNH "${panel.idvc_phancao}" trên lô ${malo} (phiên ${phien}). Mỗi công nhân chỉ 1 phần chính / lô / phiên.`
  }
  return undefined
}

/** Where the code breaks the rule, or says something else than the record; empty when all is well. */
export function panelCodeFaults(panel: Panel): string[] {
  const parts = /^.+?([_-])(P?)([A-Z]*)\d{1,3}$/i.exec(panel.idvc_phancao)
  if (!parts) return ['Định dạng không nhận dạng']
  const [, separator, mark, letters] = parts as unknown as [string, string, string, string]
  const inCode = letters.toUpperCase()
  const session = sessionOf(panel)
  const kind = panelKindOf(panel)
  const faults = [
    separator === '-' && "Dùng '-' thay '_'",
    !letters && 'Thiếu phiên trong mã',
    !!letters && (letters !== inCode || mark === 'p') && 'Sai hoa/thường',
    !!letters && !/^[A-D]$/.test(inCode) && `Phiên ngoài A–D (${inCode})`,
    /^[A-D]$/.test(inCode) && !!session && session !== inCode && `Phiên mã (${inCode}) ≠ phiên thực (${session})`,
    kind === 'phu' && !mark && 'Phụ nhưng thiếu P',
    kind === 'chinh' && !!mark && 'Chính nhưng có P',
  ]
  return faults.filter((fault) => fault !== false)
}

/** Codes with several newest periods that begin on one day, with those periods. Older ones are history. */
export function doublePeriods<Period extends Panel>(live: readonly Period[]) {
  const groups = new Map<string, Period[]>()
  for (const panel of live) {
    const key = panelKey(panel.idvc_phancao)
    if (key) groups.set(key, [...(groups.get(key) ?? []), panel])
  }
  return [...groups]
    .flatMap(([key, periods]) => {
      if (periods.length < 2) return []
      const newest = periods
        .map(({ ngay_hieuluc }) => dayOf(ngay_hieuluc))
        .sort()
        .at(-1)
      const same = periods.filter(({ ngay_hieuluc }) => dayOf(ngay_hieuluc) === newest)
      return same.length > 1 ? [{ key, periods: same }] : []
    })
    .sort(byText(({ key }) => key))
}
