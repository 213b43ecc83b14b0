// The panels of a lot in the order in which somebody walks through the garden, with who taps each.
import type { Panel } from '#records/panels'
import { panelKindOf, sessionOf } from '#sanluong/panels/core/panel-code'
import type { WithId } from '#sanluong/page'
import { dayOf } from '#utils/dates'
import { compareText } from '#utils/text'
import { type DossierContext, panelCode } from './record'

export interface PanelRow {
  code: string
  /** Its number in the session; null when the code tells none. */
  number: number | null
  session: string
  kind: string
  worker: string
  workerCode: string
  point: string
  area: number | null
  /** `YYYY-MM-DD` */
  from: string
}

/** "VA92024_PA12": session A, panel 12. Nothing for codes that are built otherwise. */
export function panelCodeParts(code: string | undefined) {
  const [, session = '', number] = /^.+?[_-]P?([A-Z]*)(\d{1,3})$/i.exec(code ?? '') ?? []
  return { session: session.toUpperCase(), number: number ? Number(number) : null }
}

const kinds = { phu: 'Phụ', chinh: 'Chính' }

export function panelRow(panel: WithId<Panel>, { workerName, toName }: Partial<DossierContext>): PanelRow {
  const code = panelCode(panel)
  const kind = panelKindOf(panel)
  return {
    code,
    number: panelCodeParts(code).number,
    session: sessionOf(panel) || panelCodeParts(panel.idvc_phancao).session,
    kind: kind ? kinds[kind] : panel.nhom || '—',
    worker: panel.ten_congnhan || workerName?.(panel.idnhanvien) || '',
    workerCode: panel.idnhanvien ?? '',
    point: toName ? toName(panel.idbophan) : (panel.idbophan ?? ''),
    area: panel.dien_tich ?? null,
    from: dayOf(panel.ngay_hieuluc),
  }
}

/** By session, those without one first; main panels before secondary ones; 2, 3, 10. */
export const inWalkingOrder = (rows: readonly PanelRow[]) =>
  [...rows].sort(
    (one, other) =>
      compareText(one.session || '~', other.session || '~') ||
      Number(one.kind === kinds.phu) - Number(other.kind === kinds.phu) ||
      (one.number !== null && other.number !== null && one.number - other.number) ||
      compareText(one.code, other.code),
  )

export function groupBySession(rows: readonly PanelRow[]) {
  const sessions = new Map<string, PanelRow[]>()
  for (const row of inWalkingOrder(rows)) sessions.set(row.session, [...(sessions.get(row.session) ?? []), row])
  return [...sessions]
}
