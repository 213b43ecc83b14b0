// Holding periods: how long a worker had a panel, put together from the panel catalog and the assignment ledger.
import type { AssignmentLine } from '#records/assignments'
import type { Panel } from '#records/panels'
import { addDays, dayOf } from '#utils/dates'
import { panelKey, sessionOf } from './panel-code'

const first = (panel: Panel) => dayOf(panel.ngay_hieuluc)
const last = (panel: Panel) => dayOf(panel.ngay_hethieuluc)

export interface Holding {
  tuNgay: string
  /** Empty while it is open. */
  denNgay: string
  /** "chua_toi": begins later; "closed": ended for a reason; "het_hl": ended by its date. */
  trangThai: 'chua_toi' | 'active' | 'closed' | 'het_hl'
  lo: string
  toId: string
  doiId: string
  phien: string
}

/** The state of a period that several panel records make up; undefined for none. */
export function holdingOf(holding: readonly Panel[], today: string): Holding | undefined {
  const [head] = holding
  if (!head) return undefined
  const open = holding.some((panel) => !last(panel) || last(panel) >= today)
  const newest = [...holding].sort((one, other) => (last(one) < last(other) ? 1 : -1))[0]!
  const trangThai = !open
    ? newest.ketThucLyDo
      ? 'closed'
      : 'het_hl'
    : holding.every((panel) => first(panel) > today)
      ? 'chua_toi'
      : 'active'
  return {
    tuNgay: holding.map(first).sort()[0]!,
    denNgay: open ? '' : last(newest),
    trangThai,
    lo: head.idvc_danhmuc_lo ?? '',
    toId: head.idbophan ?? '',
    doiId: head.idphongban ?? '',
    phien: head.idphiencao ?? '',
  }
}

const pairOf = (panel: Panel) => `${panel.idnhanvien}~~${panelKey(panel.idvc_phancao)}`

const asPanel = (line: AssignmentLine): Panel => ({
  idvc_phancao: line.phanCaoId,
  idvc_danhmuc_lo: line.loId,
  idphiencao: line.phien,
  idphongban: line.doiId,
  idbophan: line.toId,
  idnhanvien: line.idnhanvien,
  ten_congnhan: line.tenNhanVien,
  ngay_hieuluc: line.tuNgay,
  ngay_hethieuluc: line.denNgay,
  ...(line.trangThai === 'closed' && { ketThucLyDo: 'doi_cong_nhan' }),
})

/**
 * Who had which panel, the newest first; each period is the list of its records. A tapper who changes within a panel's
 * period stands in the ledger only; what ended before the ledger began stands in the catalog only.
 */
export function holdings(panels: readonly Panel[], ledger: readonly AssignmentLine[]): Panel[][] {
  // Given and taken back on one day: it covers none.
  const lines = ledger.filter(({ tuNgay, denNgay }) => !denNgay || denNgay >= tuNgay).map(asPanel)
  const known = new Map<string, string>()
  for (const line of lines) {
    const since = known.get(pairOf(line))
    if (!since || first(line) < since) known.set(pairOf(line), first(line))
  }
  const older = panels.filter((panel) => {
    const since = known.get(pairOf(panel))
    return !!panel.idnhanvien && (!since || (!!last(panel) && last(panel) < since))
  })
  const periods: Panel[][] = []
  const latest = new Map<string, Panel[]>()
  for (const panel of [...older, ...lines].sort((one, other) => (first(one) < first(other) ? -1 : 1))) {
    const key = `${pairOf(panel)}|${panel.idbophan}|${sessionOf(panel)}`
    const before = latest.get(key)
    const end = before && last(before.at(-1)!)
    // A period that goes on the next day is the same one.
    if (before && (!end || first(panel) <= addDays(end, 1))) before.push(panel)
    else {
      latest.set(key, [panel])
      periods.push(latest.get(key)!)
    }
  }
  return periods.reverse()
}
